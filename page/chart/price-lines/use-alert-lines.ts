import { AlertsStore, alertDirection } from "../alerts-store";
import type { PriceLineChart, PriceLineSource } from "./line-source-types";

export function useAlertLines({ symbol, barsRef }: PriceLineChart): PriceLineSource {
  const all = AlertsStore((state) => state.alerts);
  const { updatePrice, removeAlert } = AlertsStore.getState();
  const alerts = all
    .filter((alert) => alert.active && alert.symbol === symbol)
    .map(({ id, price, direction }) => ({
      id: `alert-${id}`,
      price,
      kind: "alert" as const,
      source: "alert" as const,
      draggable: true,
      label: direction === "above" ? "Alert ▲" : "Alert ▼",
      // Dragged across the market it would otherwise fire only when the price comes back.
      onDrag: (to: number) => updatePrice(id, to, alertDirection(to, barsRef.current.at(-1)?.close)),
      onRemove: () => removeAlert(id),
    }));
  return { lines: { alerts } };
}
