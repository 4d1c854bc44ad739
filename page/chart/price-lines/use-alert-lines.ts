import { useState } from "react";
import { alertAccountOf } from "../../feeds/price-account";
import { useKnownAccounts } from "../../feeds/use-known-accounts";
import { useAccountsKnown } from "../../state/accounts/accounts-known";
import { storedNameOf } from "../../state/accounts/symbols/instrument";
import { useT } from "../../texts";
import { AlertsStore, alertDirection } from "../alerts/alerts-store";
import type { ChartOverlayProps } from "../contract";
import type { ShownLines } from "../exchange-record";

export function useAlertLines({ symbol, barsRef }: ChartOverlayProps): ShownLines {
  const all = AlertsStore((state) => state.alerts);
  const { updatePrice, removeAlert } = AlertsStore.getState();
  const accounts = useKnownAccounts();
  const isPending = useAccountsKnown() === "coming";
  const t = useT();
  // Change the alert only at the end of a drag. Otherwise, it could fire while it is dragged across the market price.
  const [dragged, setDragged] = useState<{ id: string; price: number } | null>(null);
  const waiting = all.filter((alert) => alert.active && alert.symbol === storedNameOf(symbol));
  const isUnwatched = waiting.length > 0 && !isPending && !alertAccountOf(symbol, accounts);
  const alerts = waiting.map((alert) => {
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
      label: `Alert ${direction === "above" ? "▲" : "▼"}${isUnwatched ? ` ${t("alerts.unwatched")}` : ""}`,
      ...(isUnwatched && { dim: true, titleText: t("alerts.unwatchedHint", { symbol }) }),
      onDrag: (to: number) => setDragged({ id, price: to }),
      // Set the direction too. Otherwise, an alert that is now on the other side of the market price would fire only
      // after the market price has crossed the level and returned.
      onDragEnd: (to: number) => updatePrice(id, to, directionAt(to)),
      onRemove: () => removeAlert(id),
    };
  });
  return { lines: { alerts }, onDraggingChange: (dragging) => dragging || setDragged(null) };
}
