import { marketDigits } from "../../feeds/use-known-accounts";
import { worldTime } from "../../state/when";
import { t } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { formatPrice, toast } from "../../ui";
import { bringChartOf } from "../open-charts";
import type { PriceAlert } from "./alerts-store";

/**
 * Shows a system notification, because the window may be hidden, and a message in the window. That message stays until
 * the user closes it, for users who were away or whose system shows no notifications.
 */
export function notifyOfAlert({ symbol, price: level, direction }: PriceAlert, price: number): void {
  const text = direction === "above" ? "alerts.notifyAbove" : "alerts.notifyBelow";
  const title = t("alerts.notifyTitle", { symbol });
  const [levelText, priceText] = [level, price].map((each) => formatPrice(each, marketDigits(symbol, each)));
  const body = t(text, { level: levelText, price: priceText });
  // Add the text to the message of earlier alerts, because many separate messages would cover the charts.
  const earlier = toast.list().find(({ id }) => id === ALERTS);
  toast.show({
    id: ALERTS,
    // Include the time, because the user may read the message hours later, when its price is no longer current.
    title: `${title} · ${formatShortDateTime(worldTime())}`,
    text: earlier ? `${body}\n\n${earlier.title}\n${earlier.text}` : body,
    duration: null,
  });
  const open = () => {
    void window.terminal?.window.show().catch(() => {});
    bringChartOf(symbol);
  };
  void show(title, body, open).catch(() => {});
}

const ALERTS = "price-alerts";

async function show(title: string, body: string, onClick: () => void): Promise<void> {
  const { permission } = Notification;
  const answer = permission === "default" ? await Notification.requestPermission() : permission;
  if (answer === "granted") new Notification(title, { body }).onclick = onClick;
}
