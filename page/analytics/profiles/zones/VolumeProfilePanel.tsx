import { TriangleAlert } from "lucide-react";
import { useMemo, useState } from "react";
import { type LoadCandles, useSymbolCandles } from "../../../chart/symbol-candles";
import { LinkGroupDot } from "../../../controls/LinkGroupDot";
import { marketDigits, usePriceAccount } from "../../../feeds/use-known-accounts";
import { SettingsStore } from "../../../state/settings-store";
import type { Candle } from "../../../state/types";
import { useAnswer } from "../../../state/use-answer";
import { useLinkedSymbol, useLinkedTimeframe } from "../../../state/workspace/panel-links";
import { EmptyState, LoadingState, Panel, PanelBody, PanelHeader, RangeField } from "../../../ui";
import { ProfileLevels } from "./ProfileLevels";
import styles from "./VolumeProfile.module.css";
import { VolumeProfileBars } from "./VolumeProfileBars";
import { computeVolumeProfile, VOLUME_PROFILE_DEFAULTS } from "./volume-profile";

const CANDLES = 500;
const RETRY_MS = 5000;
/** The profile changes slowly, so it is loaded rarely. After `TOO_OLD_MS` without an answer, it is no longer shown. */
const REFRESH_MS = 300_000;
const TOO_OLD_MS = 1_800_000;

interface Props {
  panelId?: string;
  symbol?: string;
}

/** Shows how much was traded in each price zone of the last candles. The panel's texts are only available in German. */
export function VolumeProfilePanel({ panelId = "volumeProfile", symbol: fallback = "XAUUSD" }: Props) {
  const { symbol } = useLinkedSymbol(panelId, fallback);
  const { timeframe } = useLinkedTimeframe(panelId, "H1");
  const [zones, setZones] = useState(VOLUME_PROFILE_DEFAULTS.buckets);
  const account = usePriceAccount(panelId, symbol);
  const candles = useLastCandles(useSymbolCandles(panelId, symbol), symbol, timeframe);
  const level = SettingsStore((state) => state.experienceLevel);
  const profile = useMemo(() => computeVolumeProfile(candles ?? [], { buckets: zones }), [candles, zones]);
  const digits = marketDigits(symbol, profile.poc, account);
  return (
    <Panel>
      <PanelHeader
        detail={[symbol, timeframe, candles?.length && `${candles.length} Kerzen`].filter(Boolean).join(" · ")}
        actions={
          <>
            <RangeField
              label="Zonen"
              layout="inline"
              title="Anzahl der Preis-Zonen (Buckets)"
              min={8}
              max={60}
              value={zones}
              onChange={setZones}
            />
            <LinkGroupDot panelId={panelId} />
          </>
        }
      />
      {candles?.length ? (
        <div className={styles.content}>
          <ProfileLevels profile={profile} digits={digits} level={level} />
          <VolumeProfileBars profile={profile} digits={digits} level={level} />
          {level === "beginner" && (
            <p className={styles.explanation}>
              <b className={styles.poc}>POC</b> ist der Preis mit dem meisten Handelsvolumen — oft ein starker
              Anziehungspunkt. Die <b className={styles.area}>Value-Area</b> (VAH–VAL) deckt rund 70 % des Volumens ab:
              hier wurde am meisten gehandelt.
            </p>
          )}
        </div>
      ) : (
        <PanelBody>
          {candles ? (
            <EmptyState
              icon={<TriangleAlert />}
              title={`Für ${symbol} kommen gerade keine Kursdaten. Es wird weiter versucht.`}
            />
          ) : (
            <LoadingState title="Lade Kursdaten …" />
          )}
        </PanelBody>
      )}
    </Panel>
  );
}

const NONE: readonly Candle[] = [];

/** Returns the last candles. Null while they are loading for the first time, and an empty list if no source has any. */
function useLastCandles(load: LoadCandles | null, symbol: string, timeframe: string): readonly Candle[] | null {
  const source = load && {
    everyMs: REFRESH_MS,
    retryMs: RETRY_MS,
    slowestMs: REFRESH_MS,
    holdsMs: TOO_OLD_MS,
    ask: async (signal: AbortSignal) => {
      const candles = await load(timeframe, CANDLES, signal);
      if (candles.length === 0) throw new Error("no candles");
      return candles;
    },
  };
  const { value, fault } = useAnswer(`${symbol} ${timeframe}`, source, load);
  return value ?? (fault === null ? null : NONE);
}
