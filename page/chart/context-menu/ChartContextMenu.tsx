import { AlarmClockPlus, ArrowDown, ArrowUp, Contrast, Settings } from "lucide-react";
import { useEffect, useState } from "react";
import { toExchangeSymbol } from "../../state/accounts/symbols/crypto-catalogue";
import { storedNameOf } from "../../state/accounts/symbols/instrument";
import { positiveOrNull, roundToDigits } from "../../state/numbers";
import { sendEvent } from "../../state/window-events";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import { useT } from "../../texts";
import { formatPrice, type MenuItem, PointMenu, toast } from "../../ui";
import { ALERT_SYMBOL_PATTERN, AlertsStore, alertDirection } from "../alerts/alerts-store";
import { busiestSymbols } from "../busiest-symbols";
import type { ChartOverlayProps } from "../contract";
import { quietly } from "../kit";

interface OpenMenu {
  /** The place of the menu, in px within the window. */
  at: { x: number; y: number };
  /** The price under the pointer when the menu was opened. */
  price: number;
  symbol: string;
}

const WIDTH = 190;
const EDGE = 4;

/** The menu for a right click on the chart. It offers alerts and orders at the clicked price. */
export function ChartContextMenu(chart: ChartOverlayProps) {
  const { panelId, symbol, digits, barsRef, openDialog } = chart;
  const { connected, exchangeId } = chart.crypto;
  const t = useT();
  const [menu, setMenu] = useOpenMenu(chart);
  // Close the menu when the chart changes to another symbol, because the clicked price belongs to the old symbol.
  const open = menu?.symbol === symbol ? menu : null;
  const price = open?.price ?? 0;
  const text = { price: formatPrice(price, digits) };

  const setAlert = () => {
    const direction = alertDirection(price, barsRef.current.at(-1)?.close);
    if (AlertsStore.getState().addAlert(symbol, price, direction)) return;
    const reason = ALERT_SYMBOL_PATTERN.test(storedNameOf(symbol.trim())) ? "alerts.tooMany" : "alerts.oddSymbol";
    const symbols = busiestSymbols(AlertsStore.getState().alerts.filter(({ active }) => active));
    toast.show({ id: "alert-refused", tone: "warning", text: t(reason, { symbol, symbols }), place: panelId });
  };
  const order = (seite: "long" | "short" | "schliessen", key: string, icon: MenuItem["icon"]): MenuItem => ({
    label: t(`chartOrder.${key}`, text),
    icon,
    onSelect: () => sendEvent("brantel:chart-order", { panelId, seite, preis: price }),
  });
  const trades = connected && exchangeId !== null && toExchangeSymbol(symbol, exchangeId, "futures") !== null;
  return (
    <PointMenu
      at={open?.at ?? null}
      onClose={() => setMenu(null)}
      items={[
        { label: t("alerts.addAt", text), icon: <AlarmClockPlus />, onSelect: setAlert },
        ...(trades
          ? [
              "separator" as const,
              order("long", "menuKauf", <ArrowUp color="var(--c-up)" />),
              order("short", "menuVerkauf", <ArrowDown color="var(--c-down)" />),
              order("schliessen", "menuSchliessen", <Contrast />),
            ]
          : []),
        "separator",
        { label: t("chartSettings.menuItem"), icon: <Settings />, onSelect: () => openDialog("settings") },
      ]}
    />
  );
}

function useOpenMenu({ containerRef, chartRef, seriesRef, symbol, digits }: ChartOverlayProps) {
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  useEffect(() => {
    const container = containerRef.current;
    const area = container?.parentElement;
    if (!container || !area) return;
    const onContextMenu = (event: MouseEvent) => {
      // Input fields keep the system's own menu, so that the user can copy and paste.
      if ((event.target as Element).closest("input")) return;
      event.preventDefault();
      // Open no menu for clicks on elements that lie over the chart.
      if (!container.contains(event.target as Node)) return;
      if (ChartToolsStore.getState().drawingTool !== "none") return;
      const box = container.getBoundingClientRect();
      const y = event.clientY - box.top;
      // Open no menu on the panes of indicators below the candles, because their values aren't prices.
      const isOnPrices = y < (quietly(() => chartRef.current?.paneSize(0).height) ?? 0);
      const exact = isOnPrices && positiveOrNull(quietly(() => seriesRef.current?.coordinateToPrice(y)));
      const price = roundToDigits(exact || 0, digits);
      if (!(price > 0)) return;
      const left = Math.max(EDGE, Math.min(event.clientX - box.left, box.width - WIDTH));
      setMenu({ at: { x: box.left + left, y: box.top + Math.max(EDGE, y - 8) }, price, symbol });
    };
    area.addEventListener("contextmenu", onContextMenu);
    return () => area.removeEventListener("contextmenu", onContextMenu);
  }, [containerRef, chartRef, seriesRef, symbol, digits]);
  return [menu, setMenu] as const;
}
