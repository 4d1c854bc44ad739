import type { ReactNode } from "react";
import {
  ArrowDownIcon,
  ArrowUpIcon,
  ChartKindIcon,
  CheckIcon,
  ClockIcon,
  CloseAllIcon,
  DockModeIcon,
  FloatModeIcon,
  IndicatorIcon,
  NewChartIcon,
  SymbolsIcon,
  ToolbarIconButton,
} from "../../controls/toolbar-icons";
import { useFit } from "../../controls/use-fit";
import { TIMEFRAME_CODES } from "../../state/prices/timeframes";
import { QuickOrderStore } from "../../state/trade-route/quick-order";
import { sendEvent } from "../../state/window-events";
import { ChartToolsStore, QUICK_INDICATORS } from "../../state/workspace/chart-tools-store";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { useT } from "../../texts";
import { Button, classes, formatLots, Menu, MONEY, Popover, Segmented, ToolbarSeparator } from "../../ui";
import { CHART_KINDS, ChartPrefsStore, useChartKind } from "../chart-prefs-store";
import { useChartInUse } from "../open-charts";
import styles from "./ChartToolbar.module.css";
import { ActiveToolChip, DrawingTools } from "./DrawingTools";
import { DropdownButton } from "./DropdownButton";

interface Props {
  onCommand: (id: string) => void;
  /** Shown in the free space in the middle of the toolbar. */
  children?: ReactNode;
}

/** The toolbar for actions on the whole terminal or on the chart in use. */
export function ChartToolbar({ onCommand, children }: Props) {
  const t = useT();
  return (
    <div role="toolbar" aria-label={t("app.title")} className={styles.toolbar}>
      <div ref={useFit(NARROWER)} className={styles.tools}>
        <ToolbarIconButton title={t("toolbar.newChart")} onClick={() => onCommand("chart.new")}>
          <NewChartIcon />
        </ToolbarIconButton>
        <Button
          variant="ghost"
          icon={<SymbolsIcon />}
          title={t("watchlist.openManagerHint")}
          onClick={() => sendEvent("brantel:open-symbol-manager")}
        >
          <span className={styles.label}>{t("watchlist.symbols")}</span>
        </Button>
        <ToolbarSeparator />
        <TimeframeMenu onCommand={onCommand} />
        <ChartKindMenu />
        <ToolbarSeparator />
        <DrawingTools />
        <ToolbarSeparator />
        <QuickIndicatorMenu />
        <div className={styles.middle}>
          <ActiveToolChip />
          {children}
        </div>
        <ModeSwitch />
      </div>
      <div className={styles.orders}>
        <QuickTradeButton side="buy" icon={<ArrowUpIcon />} name={t("toolbar.quickBuy")} onCommand={onCommand} />
        <QuickTradeButton side="sell" icon={<ArrowDownIcon />} name={t("toolbar.quickSell")} onCommand={onCommand} />
        <Button
          icon={<CloseAllIcon />}
          title={t("toolbar.closeAll")}
          aria-label={t("toolbar.closeAll")}
          onClick={() => onCommand("trade.closeAll")}
          {...MONEY}
        >
          <span className={styles.word}>{t("toolbar.closeAll")}</span>
        </Button>
      </div>
    </div>
  );
}

/** What the toolbar hides in a narrow window, step by step until everything fits. The styles define each step. */
const NARROWER = ["modes", "labels", "middle"];

interface QuickTradeProps extends Pick<Props, "onCommand"> {
  side: "buy" | "sell";
  icon: ReactNode;
  name: string;
}

/**
 * A toolbar button that presses the buy or sell button of an order ticket. It shows the ticket's symbol, because this
 * can differ from the chart's symbol.
 */
function QuickTradeButton({ side, icon, name, onCommand }: QuickTradeProps) {
  const order = QuickOrderStore((state) => state.order);
  const lots = order?.lots[side];
  const size = lots ? `${formatLots(lots)} Lot` : null;
  const what = order && [order.symbol, size, order.account].filter(Boolean).join(" · ");
  return (
    <Button
      variant={side}
      icon={icon}
      title={what ?? name}
      aria-label={what ? `${name}: ${what}` : name}
      onClick={() => onCommand(side === "buy" ? "trade.quickBuy" : "trade.quickSell")}
    >
      <span className={styles.word}>{name}</span>
      <span className={styles.symbol} data-long={order && order.symbol.length > 6 ? "" : undefined}>
        {order?.symbol}
      </span>
    </Button>
  );
}

function TimeframeMenu({ onCommand }: Pick<Props, "onCommand">) {
  const t = useT();
  const ofGroup = SymbolGroupStore((state) => state.groupTimeframes.blue);
  const current = useChartInUse()?.timeframe ?? ofGroup;
  const title = t("menu.chartTimeframe");
  return (
    <Popover
      label={title}
      className={styles.menu}
      trigger={
        <DropdownButton title={title} value={current} icon={<ClockIcon />}>
          {current}
        </DropdownButton>
      }
    >
      {(close) => (
        <>
          <div className={styles.heading}>{title}</div>
          <div className={styles.grid}>
            {TIMEFRAME_CODES.map((code) => (
              <Button
                key={code}
                size="small"
                variant="ghost"
                pressed={code === current}
                className={classes(code === current && styles.current)}
                onClick={() => {
                  onCommand(`chart.tf.${code.toLowerCase()}`);
                  close();
                }}
              >
                {code}
              </Button>
            ))}
          </div>
        </>
      )}
    </Popover>
  );
}

function ChartKindMenu() {
  const t = useT();
  const chart = useChartInUse()?.panelId ?? "chart-main";
  const current = useChartKind(chart);
  return (
    <Menu
      trigger={
        <DropdownButton title={t("chart.kind")} value={t(`chart.kind_${current}`)} icon={<ChartKindIcon />}>
          <span className={styles.label}>{t(`chart.kind_${current}`)}</span>
        </DropdownButton>
      }
      items={[
        { heading: t("chart.kind") },
        ...CHART_KINDS.map((kind) => ({
          label: t(`chart.kind_${kind}`),
          checked: kind === current,
          onSelect: () => ChartPrefsStore.getState().setKind(chart, kind),
        })),
      ]}
    />
  );
}

/** The menu of quick indicators. It stays open after a choice, because users often switch several at once. */
function QuickIndicatorMenu() {
  const t = useT();
  const active = ChartToolsStore((state) => state.indicators);
  const title = t("toolbar.addIndicator");
  return (
    <Popover
      label={title}
      className={styles.menu}
      trigger={
        <DropdownButton title={title} icon={<IndicatorIcon />} badge={active.length > 0}>
          {active.length > 0 && active.length}
        </DropdownButton>
      }
    >
      <div className={styles.heading}>{title}</div>
      {QUICK_INDICATORS.map(({ id, label, color }) => (
        <button
          key={id}
          type="button"
          className={styles.item}
          aria-pressed={active.includes(id)}
          onClick={() => ChartToolsStore.getState().toggleIndicator(id)}
        >
          <span className={styles.colour} style={{ background: color }} />
          <span className={styles.itemLabel}>{label}</span>
          {active.includes(id) && <CheckIcon />}
        </button>
      ))}
    </Popover>
  );
}

function ModeSwitch() {
  const t = useT();
  const mode = WorkspaceStore((state) => state.currentConfig.panelMode);
  return (
    <span data-tooltip={t("mode.hint")}>
      <Segmented
        label={t("mode.label")}
        className={styles.modes}
        value={mode}
        onChange={(next) => WorkspaceStore.getState().setPanelMode(next)}
        options={[
          { value: "dock", label: t("mode.dock"), icon: <DockModeIcon /> },
          { value: "float", label: t("mode.float"), icon: <FloatModeIcon /> },
        ]}
      />
    </span>
  );
}
