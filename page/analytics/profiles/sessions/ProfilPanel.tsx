import { ChartBarBig } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { LinkGroupDot } from "../../../controls/LinkGroupDot";
import { tradedCoinOf } from "../../../feeds/base-coin";
import { computeSessionProfiles } from "../../../indicators/profiles/session-profiles";
import { useToday } from "../../../state/use-now";
import { useLinkedSymbol } from "../../../state/workspace/panel-links";
import { currentLanguage, useT } from "../../../texts";
import { formatTimeOfDay } from "../../../texts/times";
import { Cut, EmptyState, ErrorState, LoadingState, Notice, Panel, PanelHeader } from "../../../ui";
import { type PanelPlace, useChartLevels } from "./chart-levels";
import type { SessionScene } from "./draw-sessions";
import styles from "./Profil.module.css";
import { PROFIL_DAY_OPTIONS, PROFIL_MODES, type ProfilChoice, ProfilToolbar } from "./ProfilToolbar";
import { type PriceSpan, spanOf } from "./price-axis";
import { SessionChart } from "./SessionChart";
import { sessionTexts } from "./session-texts";
import { useFuturesCandles } from "./use-futures-candles";
import { useProfilTool } from "./use-profil-tool";
import { wantedProfiles } from "./wanted-profiles";

interface Props {
  panelId?: string;
  /** The initial mode and number of days. */
  modus?: string;
  tage?: number;
}

/** Shows how much was traded at each price: for each day, week or session, or for all days together. */
export function ProfilPanel({ panelId = "profil", modus, tage }: Props) {
  const t = useT();
  const today = useToday();
  const language = currentLanguage();
  const { symbol, group } = useLinkedSymbol(panelId, "BTCUSD");
  const coin = tradedCoinOf(symbol);
  const [choice, setChoice] = useState<ProfilChoice>({
    mode: PROFIL_MODES.find((mode) => mode === modus) ?? "tag",
    days: PROFIL_DAY_OPTIONS.find((days) => days === tage) ?? 5,
    from: 8,
    to: 17,
  });
  const { mode, days, from, to } = choice;
  const wanted = wantedProfiles({ mode, days });
  const data = useFuturesCandles(coin, mode === "woche" ? "M15" : "M5", wanted.days);
  const { candles, loadedAt, failure, hasMarket, isLoading } = data;
  const [span, setSpan] = useState<PriceSpan | null>(null);
  // For another coin or other profiles, return to the automatic price range, because the chosen one doesn't fit.
  useEffect(() => setSpan(null), [coin, mode, days]);

  const place = useMemo<PanelPlace>(() => ({ panelId, symbol, group }), [panelId, symbol, group]);
  const drawings = useChartLevels(place);
  const scene = useMemo<SessionScene | null>(() => {
    const kind = mode === "sitzung" ? "fenster" : mode;
    const { stufe: step, profile } = computeSessionProfiles(candles, kind, { vonH: from, bisH: to });
    const profiles = profile.slice(-wanted.count);
    const shown = span ?? spanOf(profiles);
    const texts = sessionTexts(t, language, mode, symbol);
    const last = candles.at(-1)?.close ?? null;
    return shown && { profiles, step, span: shown, last, drawings, texts, volumeLabel: t("profil.vol") };
  }, [candles, mode, wanted.count, from, to, span, drawings, t, language, symbol]);

  const { tool, chooseTool, draw, hint } = useProfilTool(place, scene, candles);
  const failed = failure && t("profil.fehler", { grund: failure });
  const state = isLoading ? t("profil.laedt") : t("profil.keineDaten");
  return (
    <Panel>
      <PanelHeader
        title={coin}
        detail={loadedAt ? t("profil.stand", { zeit: formatTimeOfDay(loadedAt, today) }) : state}
        actions={<LinkGroupDot panelId={panelId} />}
      />
      <ProfilToolbar
        choice={choice}
        onChoice={setChoice}
        tool={tool}
        onTool={chooseTool}
        onReset={span && (() => setSpan(null))}
      />
      {failed && scene && <Notice tone="warning">{failed}</Notice>}
      <div className={styles.area}>
        {scene ? (
          <SessionChart scene={scene} place={place} isDrawing={tool !== null} onDraw={draw} onSpan={setSpan} />
        ) : failed ? (
          <ErrorState title={failed} />
        ) : isLoading ? (
          <LoadingState title={state} />
        ) : (
          <EmptyState icon={<ChartBarBig />} title={hasMarket ? state : t("profil.keinMarkt", { coin })} />
        )}
      </div>
      {/* Always show the footer, so that the profiles don't move when the user chooses a drawing tool. */}
      <footer className={styles.footer} data-warning={(tool && group === "none") || undefined}>
        <Cut>{hint ?? t("profil.fuss")}</Cut>
      </footer>
    </Panel>
  );
}
