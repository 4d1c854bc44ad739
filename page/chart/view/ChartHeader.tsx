import { ArrowRightToLine, Magnet, PanelRightDashed } from "lucide-react";
import { LinkGroupDot } from "../../controls/LinkGroupDot";
import { PanelHelpButton } from "../../controls/PanelHelpButton";
import { SymbolPicker } from "../../controls/SymbolPicker";
import { BrokerStore, useActiveBroker } from "../../state/accounts/broker-store";
import { TIMEFRAME_CODES } from "../../state/prices/timeframes";
import { type MagnetMode, SettingsStore } from "../../state/settings-store";
import { useTradeTarget } from "../../state/trade-route/trade-target";
import { useT } from "../../texts";
import { Badge, classes, IconButton, Select } from "../../ui";
import { CHART_KINDS, ChartPrefsStore } from "../chart-prefs-store";
import type { ChartPanelModel } from "../contract";
import { CHART_SYMBOL_CHOICES } from "../source-labels";
import styles from "./ChartHeader.module.css";
import { ChartMarketSelect } from "./ChartMarketSelect";
import { ChartSlots } from "./ChartSlots";
import { ChartViewSourceSelect } from "./ChartViewSourceSelect";
import { HaOverlayControls } from "./HaOverlayControls";
import { SourceStatus } from "./SourceStatus";

interface Props {
  chart: ChartPanelModel;
}

export function ChartHeader({ chart }: Props) {
  const t = useT();
  const { overlay, source, market, cryptoBound, recoveryHint } = chart;
  const { panelId, symbol, chartKind } = overlay;
  return (
    <header className={styles.header}>
      <SymbolChoice chart={chart} />
      <Timeframes chart={chart} />
      <ChartViewSourceSelect
        panelId={panelId}
        symbol={symbol}
        viewConnectionId={source.viewConnectionId}
        hasOverride={source.hasOverride}
        tradeHere={source.tradeHere}
        viewSourceTradeable={source.viewSourceTradeable}
      />
      {cryptoBound && market.supported && (
        <ChartMarketSelect override={market.override} resolution={market.resolution} onChange={market.setOverride} />
      )}
      <ChartSlots place="headerSource" chart={overlay} />
      <Select
        hideLabel
        label={t("chart.kind")}
        title={t("chart.kind")}
        value={chartKind}
        onChange={(kind) => ChartPrefsStore.getState().setKind(panelId, kind)}
        options={CHART_KINDS.map((kind) => ({ value: kind, label: t(`chart.kind_${kind}`) }))}
      />
      {chartKind === "heikin-ashi" && <HaOverlayControls panelId={panelId} overlay={chart.haOverlay} />}
      <Toggles chart={chart} />
      <ChartSlots place="headerSwitches" chart={overlay} />
      <TradeBadge source={source} />
      <div className={styles.end}>
        <ChartSlots place="headerEnd" chart={overlay} />
        <SourceStatus chart={chart} />
        <PanelHelpButton helpId="chart" />
        <LinkGroupDot panelId={panelId} />
      </div>
      {cryptoBound && recoveryHint && (
        <div className={styles.recovery} role="status">
          {t(`bitgetRecovery.${recoveryHint}`)}
        </div>
      )}
    </header>
  );
}

function SymbolChoice({ chart: { overlay, setSymbol } }: Props) {
  const t = useT();
  const { symbol } = overlay;
  if (useActiveBroker())
    return (
      <SymbolPicker
        value={symbol}
        allowFreeText={false}
        onSelect={({ symbol: picked, ...binding }) => {
          setSymbol(picked);
          BrokerStore.getState().setBinding(picked, binding);
        }}
      />
    );
  const choices = CHART_SYMBOL_CHOICES.includes(symbol) ? CHART_SYMBOL_CHOICES : [symbol, ...CHART_SYMBOL_CHOICES];
  return (
    <Select
      hideLabel
      label={t("symbolPicker.choose")}
      value={symbol}
      onChange={setSymbol}
      options={choices.map((name) => ({ value: name, label: name }))}
    />
  );
}

function Timeframes({ chart: { overlay, setTimeframe } }: Props) {
  const t = useT();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    <div role="group" aria-label={t("menu.chartTimeframe")} className={styles.timeframes}>
      {TIMEFRAME_CODES.map((code) => (
        <button
          key={code}
          type="button"
          aria-pressed={code === overlay.timeframe}
          className={classes(styles.timeframe, code === overlay.timeframe && styles.current)}
          onClick={() => setTimeframe(code)}
        >
          {code}
        </button>
      ))}
    </div>
  );
}

const MAGNET_TITLES: Readonly<Record<MagnetMode, string>> = {
  aus: "Magnet aus (Zeichnungen und Fadenkreuz frei)",
  schwach: "Magnet schwach (Zeichnungen fangen nur in der Naehe)",
  stark: "Magnet stark (Zeichnungen und Fadenkreuz fangen an Eroeffnung/Hoch/Tief/Schluss)",
};

function Toggles({ chart: { overlay, setRightMargin, autoScroll, setAutoScroll } }: Props) {
  const magnet = SettingsStore((state) => state.magnetModus);
  const { setMagnetModus } = SettingsStore.getState();
  return (
    <div className={styles.toggles}>
      <IconButton
        label={MAGNET_TITLES[magnet]}
        icon={<Magnet />}
        pressed={magnet !== "aus"}
        onClick={() => setMagnetModus(magnet === "aus" ? "stark" : "aus")}
      />
      <IconButton
        label="Rechter Rand (Freiraum nach letzter Kerze)"
        icon={<PanelRightDashed />}
        pressed={overlay.rightMargin}
        onClick={() => setRightMargin(!overlay.rightMargin)}
      />
      <ChartSlots place="headerMargin" chart={overlay} />
      <IconButton
        label="Auto-Scroll zu neuesten Kerzen"
        icon={<ArrowRightToLine />}
        pressed={autoScroll}
        onClick={() => setAutoScroll(!autoScroll)}
      />
    </div>
  );
}

/** Where the panel's orders go, as far as that is not plain from its prices. */
function TradeBadge({ source }: Pick<ChartPanelModel, "source">) {
  const t = useT();
  const elsewhere = useTradeTarget();
  const { tradeTarget, viewConnectionId } = source;
  if (tradeTarget)
    return (
      <Badge tone="success" title={t("chartSource.tradeBadgeTitle")}>
        ● {t("chartSource.tradeBadge", { account: tradeTarget.broker })}
      </Badge>
    );
  if (!viewConnectionId || !elsewhere || elsewhere.connectionId === viewConnectionId) return null;
  return (
    <Badge tone="warning" title={t("chartSource.viewMismatchTitle")}>
      ⚠ {t("chartSource.viewMismatch")}
    </Badge>
  );
}
