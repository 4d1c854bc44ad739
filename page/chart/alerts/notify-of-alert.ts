import { t } from "../../texts";
import { decimalsNeeded } from "../price-texts";
import type { PriceAlert } from "./alerts-store";

/** A message of the desktop's own: the window may lie in the tray. Where the user allows none, none is shown. */
export function notifyOfAlert({ symbol, price: level, direction }: PriceAlert, price: number): void {
  const text = direction === "above" ? "alerts.notifyAbove" : "alerts.notifyBelow";
  const body = t(text, { level: formatAlertPrice(level), price: formatAlertPrice(price) });
  void show(t("alerts.notifyTitle", { symbol }), body).catch(() => {});
}

async function show(title: string, body: string): Promise<void> {
  const { permission } = Notification;
  const answer = permission === "default" ? await Notification.requestPermission() : permission;
  if (answer === "granted") new Notification(title, { body });
}

export function formatAlertPrice(price: number): string {
  if (price >= 1000) return price.toFixed(2);
  if (price >= 10) return price.toFixed(3);
  // Five decimals would cut the cheapest coins to another price.
  return price.toFixed(price < 0.01 ? decimalsNeeded([price], 5) : 5);
}
