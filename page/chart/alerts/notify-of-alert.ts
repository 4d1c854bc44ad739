import { marketDigits } from "../../feeds/use-known-accounts";
import { worldTime } from "../../state/when";
import { t } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { formatPrice, toast } from "../../ui";
import { bringChartOf } from "../open-charts";
import type { PriceAlert } from "./alerts-store";

/**
 * A message of the desktop's own, as the window may lie in the tray, and one in the window that stays: a muted system
 * drops the first, and whoever was away finds the second.
 */
export function notifyOfAlert({ symbol, price: level, direction }: PriceAlert, price: number): void {
  const text = direction === "above" ? "alerts.notifyAbove" : "alerts.notifyBelow";
  const title = t("alerts.notifyTitle", { symbol });
  const [levelText, priceText] = [level, price].map((each) => formatPrice(each, marketDigits(symbol, each)));
  const body = t(text, { level: levelText, price: priceText });
  // Those of a whole night are one message: ten would lie over the charts.
  const earlier = toast.list().find(({ id }) => id === ALERTS);
  toast.show({
    id: ALERTS,
    // Found hours later, the price in it must not read as the one of now.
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
