import { X } from "lucide-react";
import { priceDigits } from "../../../state/accounts/symbols/price-digits";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { useNow } from "../../../state/use-now";
import { worldTime } from "../../../state/when";
import { type Lookup, useT } from "../../../texts";
import { Button, formatPrice, IconButton } from "../../../ui";
import { isOpenedWith } from "../positions/position-figures";
import { ConfirmedButton } from "./ConfirmedButton";
import { dismissEnd, isUnknownEnd, leaveAtOnce, makerRunKey, needsOrderCheck, RunsStore, stopRun } from "./maker-runs";
import styles from "./RunLines.module.css";
import { failureText } from "./run-errors";
import type { MakerAction, MakerRunOutcome, MakerRunProgress } from "./run-types";

/** Shows the maker runs (limit orders that follow the price) that close the position, and their outcomes. */
export function RunLines({ exchange, position }: { exchange: string; position: CryptoPosition }) {
  const { symbol, holdSide } = position;
  return <Lines symbol={symbol} keys={[makerRunKey(exchange, symbol, holdSide)]} aktion="close" position={position} />;
}

/** Shows the maker runs (limit orders that follow the price) that open or enlarge a position, and their outcomes. */
export function OpeningRunLines({ exchange, pair }: { exchange: string; pair: string }) {
  const keys = (["long", "short"] as const).map((side) => makerRunKey(exchange, pair, side));
  return <Lines symbol={pair} keys={keys} aktion="open" />;
}

interface LinesProps {
  symbol: string;
  keys: readonly string[];
  aktion: MakerAction;
  position?: CryptoPosition;
}

function Lines({ symbol, keys, aktion, position }: LinesProps) {
  const t = useT();
  const { runs } = RunsStore();
  return Object.entries(runs).map(([id, { key, progress, outcome, isDismissed }]) => {
    if (!keys.includes(key) || (progress ?? outcome)?.aktion !== aktion) return null;
    // Name the side, because there can be one opening run for each side.
    const side = aktion === "open" ? t(`makerLauf.seite.${key.endsWith("long") ? "long" : "short"}`) : "";
    if (progress) return <Running key={id} {...{ id, symbol, side, progress }} runKey={key} />;
    if (!outcome || isDismissed || (position && !isOpenedWith(outcome, position))) return null;
    // If a run failed before it had moved its order, show no line here, because the pop-up message (`OutcomeToast`) is
    // enough. But keep the line of a run that couldn't be stopped, because this run may still be active.
    if (outcome.art === "fehler" && outcome.schritte === 0 && !needsOrderCheck(outcome)) return null;
    return (
      <div key={id} className={styles.line}>
        <span>
          {side} {outcomeText(t, outcome)} {outcome.orderOffen && !isUnknownEnd(outcome) && t("maker.stOrderOffen")}
        </span>
        <IconButton size="small" label={t("makerLauf.quittieren")} icon={<X />} onClick={() => dismissEnd(id)} />
      </div>
    );
  });
}

interface RunningProps {
  id: string;
  symbol: string;
  side: string;
  runKey: string;
  progress: MakerRunProgress;
}

function Running({ id, symbol, side, runKey, progress }: RunningProps) {
  const t = useT();
  const { aktion, ort, orderPreis, schritte: n, startMs, restMenge: menge } = progress;
  const sek = Math.max(0, Math.round((worldTime(useNow()) - startMs) / 1000));
  const preis = formatPrice(orderPreis, priceDigits(symbol, null, orderPreis ?? 0));
  const where = ort === "server" ? "maker.ortServer" : "maker.ortTerminal";
  return (
    <div className={styles.line}>
      <span>
        {side} {t("maker.stLaeuft", { preis, n, sek })}
      </span>
      {aktion === "open" ? (
        <span data-tooltip={t(`${where}Hint`)}>{t(where)}</span>
      ) : (
        <ConfirmedButton
          label={t("makerLauf.sofortWaehrend")}
          hint={t("makerLauf.sofortWaehrendHint")}
          question={t("makerLauf.sofortWaehrendFrage", { menge })}
          onConfirm={() => leaveAtOnce(runKey)}
        />
      )}
      <Button size="small" onClick={() => stopRun(id)} data-money={id}>
        {t("maker.abbrechen")}
      </Button>
    </div>
  );
}

function outcomeText(t: Lookup, { art, grund, schritte, gefuellt, rest, text }: MakerRunOutcome): string {
  if (art === "gefuellt") return t("maker.stGefuellt", { n: schritte });
  if (art === "teilgefuellt") return t("maker.stTeilgefuellt", { gefuellt, rest });
  return art === "fehler" && text ? failureText(t, text) : t(`maker.stEnde.${grund}`);
}
