import {
  ArrowRightToLine,
  CircleDot,
  Magnet,
  PanelRightDashed,
  SlidersHorizontal,
  Sparkles,
  TriangleAlert,
} from "lucide-react";
import { LinkGroupDot } from "../../controls/LinkGroupDot";
import { PanelHelpButton } from "../../controls/PanelHelpButton";
import { SymbolPicker } from "../../controls/SymbolPicker";
import { useFit } from "../../controls/use-fit";
import { nameOfAccount } from "../../state/accounts/account-name";
import { useActiveBroker } from "../../state/accounts/broker-store";
import { type MagnetMode, SettingsStore } from "../../state/settings-store";
import { useTradeTarget } from "../../state/trade-route/trade-target";
import { sendEvent } from "../../state/window-events";
import { usePlace } from "../../state/workspace/panel-links";
import { useT } from "../../texts";
import { Badge, Button, Cut, CutName, IconButton, Popover, Select } from "../../ui";
import { CHART_KINDS, ChartPrefsStore } from "../chart-prefs-store";
import type { ChartPanelModel } from "../contract";
import { CHART_SYMBOL_CHOICES } from "../source-labels";
import { DropdownButton } from "../toolbar/DropdownButton";
import styles from "./ChartHeader.module.css";
import { ChartMarketSelect } from "./ChartMarketSelect";
import { ChartSlots } from "./ChartSlots";
import { ChartViewSourceSelect } from "./ChartViewSourceSelect";
import { HaOverlayControls } from "./HaOverlayControls";
import { SourceStatus } from "./SourceStatus";
import { Timeframes } from "./Timeframes";
import { useHeaderRoom } from "./use-header-room";

interface Props {
  chart: ChartPanelModel;
}

/**
 * What the header hides, step by step, if its controls don't fit into a row. They must not wrap into another row,
 * because everything on the chart would move down, and the user could press the wrong thing.
 */
const NARROWER = ["names", "market", "words"];

export function ChartHeader({ chart }: Props) {
  const t = useT();
  const { overlay, source } = chart;
  const [ref, room] = useHeaderRoom();
  return (
    <header ref={ref} className={styles.header} data-room={room}>
      <div ref={useFit(NARROWER)} className={styles.rows}>
        <div className={styles.shown}>
          <SymbolChoice chart={chart} />
          {room !== "menu" && <Timeframes chart={chart} />}
          {room === "all" ? (
            <SourceControls chart={chart} />
          ) : (
            <Popover
              label={t("chart.viewMenu")}
              className={styles.menu}
              trigger={
                <DropdownButton title={t("chart.viewMenu")} icon={<SlidersHorizontal />}>
                  {room === "menu" && overlay.timeframe}
                </DropdownButton>
              }
            >
              {room === "menu" && <Timeframes chart={chart} />}
              <SourceControls chart={chart} />
              <LookControls chart={chart} />
              {room === "menu" && <PanelHelpButton helpId="chart" />}
            </Popover>
          )}
        </div>
        {room === "all" && <LookControls chart={chart} />}
        <div className={styles.end}>
          <TradeBadge source={source} />
          <ChartSlots place="headerEnd" chart={overlay} />
          <SourceStatus chart={chart} />
          {room !== "menu" && <PanelHelpButton helpId="chart" />}
          <LinkGroupDot panelId={overlay.panelId} />
        </div>
      </div>
    </header>
  );
}

/** The controls that choose where the prices come from. */
function SourceControls({ chart: { overlay, source, market, cryptoBound } }: Props) {
  return (
    <>
      <ChartViewSourceSelect
        panelId={overlay.panelId}
        symbol={overlay.symbol}
        viewConnectionId={source.viewConnectionId}
        hasOverride={source.hasOverride}
        tradeHere={source.tradeHere}
        viewSourceTradeable={source.viewSourceTradeable}
      />
      {cryptoBound && market.supported && (
        <ChartMarketSelect override={market.override} resolution={market.resolution} onChange={market.setOverride} />
      )}
      <ChartSlots place="headerSource" chart={overlay} />
    </>
  );
}

/** The controls that choose how the prices are drawn. */
function LookControls({ chart }: Props) {
  const t = useT();
  const { overlay, haOverlay } = chart;
  const { panelId, chartKind } = overlay;
  return (
    <div className={styles.drawn}>
      <Select
        hideLabel
        label={t("chart.kind")}
        title={t("chart.kind")}
        value={chartKind}
        onChange={(kind) => ChartPrefsStore.getState().setKind(panelId, kind)}
        options={CHART_KINDS.map((kind) => ({ value: kind, label: t(`chart.kind_${kind}`) }))}
      />
      {chartKind === "heikin-ashi" && <HaOverlayControls panelId={panelId} overlay={haOverlay} />}
      <Toggles chart={chart} />
      <ChartSlots place="headerSwitches" chart={overlay} />
      <Button
        variant="ghost"
        icon={<Sparkles />}
        title={t("explain.askAiTitle")}
        onClick={() => sendEvent("brantel:open-panel", { id: "coach" })}
      >
        {t("explain.askAi")}
      </Button>
    </div>
  );
}

function SymbolChoice({ chart: { overlay, setSymbol, source } }: Props) {
  const t = useT();
  const { symbol, panelId } = overlay;
  const active = useActiveBroker();
  // The active account is that of the main order ticket. Another link group can have a ticket with another account.
  const isLinked = usePlace(panelId) === usePlace("trade");
  if (active)
    return (
      <SymbolPicker
        value={symbol}
        accountId={(isLinked ? null : source.viewConnectionId) ?? active.id}
        allowFreeText={false}
        onSelect={({ symbol: picked, ...account }) => setSymbol(picked, account)}
      />
    );
  const choices = CHART_SYMBOL_CHOICES.includes(symbol) ? CHART_SYMBOL_CHOICES : [symbol, ...CHART_SYMBOL_CHOICES];
  return (
    <Select
      hideLabel
      label={t("symbolPicker.choose")}
      value={symbol}
      onChange={(name) => setSymbol(name)}
      options={choices.map((name) => ({ value: name, label: name }))}
    />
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

/** Shows which account gets the panel's orders, or warns if this isn't the account whose prices the chart shows. */
function TradeBadge({ source }: Pick<ChartPanelModel, "source">) {
  const t = useT();
  const elsewhere = useTradeTarget();
  const { tradeTarget, viewConnectionId } = source;
  if (tradeTarget)
    return (
      <div className={styles.trade}>
        <Badge tone="success" title={t("chartSource.tradeBadgeTitle")}>
          <CircleDot />{" "}
          <CutName>
            {t("chartSource.tradeBadge", { account: nameOfAccount(tradeTarget.connectionId, tradeTarget.broker) })}
          </CutName>
        </Badge>
      </div>
    );
  if (!viewConnectionId || !elsewhere || elsewhere.connectionId === viewConnectionId) return null;
  return (
    <div className={styles.trade}>
      <Badge tone="warning" title={t("chartSource.viewMismatchTitle")}>
        <TriangleAlert /> <Cut>{t("chartSource.viewMismatch")}</Cut>
      </Badge>
    </div>
  );
}
