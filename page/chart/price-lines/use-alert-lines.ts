import { useState } from "react";
import { AlertsStore, alertDirection } from "../alerts/alerts-store";
import type { ChartOverlayProps } from "../contract";
import type { ShownLines } from "../exchange-record";

export function useAlertLines({ symbol, barsRef }: ChartOverlayProps): ShownLines {
  const all = AlertsStore((state) => state.alerts);
  const { updatePrice, removeAlert } = AlertsStore.getState();
  // Only where it is let go: on its way across the market it would fire under the pointer.
  const [dragged, setDragged] = useState<{ id: string; price: number } | null>(null);
  const alerts = all
    .filter((alert) => alert.active && alert.symbol === symbol)
    .map((alert) => {
      const { id } = alert;
      const directionAt = (price: number) => alertDirection(price, barsRef.current.at(-1)?.close);
      const { price, direction } =
        dragged?.id === id ? { price: dragged.price, direction: directionAt(dragged.price) } : alert;
      return {
        id: `alert-${id}`,
        price,
        kind: "alert" as const,
        source: "alert" as const,
        draggable: true,
        label: direction === "above" ? "Alert ▲" : "Alert ▼",
        onDrag: (to: number) => setDragged({ id, price: to }),
        // Across the market it would otherwise fire only when the price comes back.
        onDragEnd: (to: number) => updatePrice(id, to, directionAt(to)),
        onRemove: () => removeAlert(id),
      };
    });
  return { lines: { alerts }, onDraggingChange: (dragging) => dragging || setDragged(null) };
}
