import { accountKey } from "../../state/accounts/identity";
import { isSameMarket } from "../../state/accounts/symbols/instrument";
import { errorText } from "../../state/error-text";
import { journalApi } from "../../state/server/journal-routes";
import { steadyNow, worldTime } from "../../state/when";
import type { JournalPositionEvent } from "./position-events";

/** The time between the opening or closing of a position and its screenshot. The chart needs it to show the change. */
const SNAPSHOT_DELAY_MS = 1500;
const SNAPSHOT_MAX_PER_MINUTE = 12;
/** How long a screenshot is postponed while a dialog or another window covers the chart. After that, none is taken. */
const COVERED_PATIENCE_MS = 120_000;
const MIN_WIDTH = 120;

/**
 * The times of the latest screenshot attempts, to limit their number per minute. All queues share this list, because
 * each sign-in creates a new queue, which must not reset the limit.
 */
let attempts: number[] = [];

/** Takes a screenshot of a chart a moment after a position was opened or closed. Logs every result. Never retries. */
export class ScreenshotQueue {
  private readonly _pending = new Map<string, ReturnType<typeof setTimeout>>();

  constructor(private readonly _log: (line: string) => void) {}

  /** Plans a screenshot for the event. It isn't taken if the connection belongs to another account by then. */
  add(event: JournalPositionEvent, connectionId: string): void {
    const account = accountKey(connectionId);
    const key = [event.quelle, event.kontoId, event.positionKey, event.ereignis].join("|");
    if (this._pending.has(key)) return;
    const latest = steadyNow() + COVERED_PATIENCE_MS;
    const wait = () => this._pending.set(key, setTimeout(take, SNAPSHOT_DELAY_MS));
    const take = () => {
      const charts = chartsOf(event.symbol);
      if (charts.length > 0 && !charts.some(isSeen) && steadyNow() < latest) return void wait();
      this._pending.delete(key);
      if (account === accountKey(connectionId)) void this._capture(event);
    };
    wait();
  }

  end(): void {
    for (const timer of this._pending.values()) clearTimeout(timer);
    this._pending.clear();
  }

  private async _capture(event: JournalPositionEvent): Promise<void> {
    const { symbol, ereignis, quelle } = event;
    const now = steadyNow();
    attempts = attempts.filter((time) => now - time < 60_000);
    if (attempts.length >= SNAPSHOT_MAX_PER_MINUTE) return this._log(`uebersprungen (Limit): ${symbol} ${ereignis}`);
    attempts.push(now);
    // The journal matches screenshots to positions by time, so don't use the computer's clock, which may be wrong.
    const zeitMs = worldTime();
    const chart = chartsOf(symbol).find(isSeen);
    if (!chart)
      return this._log(
        `kein passendes Chart-Fenster fuer ${symbol} offen - kein Bild (anderes Symbol wird nicht fotografiert)`,
      );
    const capture = window.terminal?.screenshot?.capture;
    if (!capture) return this._log("Screenshot-Funktion fehlt (altes Terminal)");
    const picture = await capture(placeOf(chart)).catch((error) => ({ error: errorText(error) }));
    if (!picture || !("png" in picture) || !picture.png)
      return this._log(`Aufnahme fehlgeschlagen: ${(picture && "error" in picture && picture.error) || "leer"}`);
    try {
      const answer = await journalApi.addScreenshot({ ...event, zeitMs, ...picture });
      this._log(`${ereignis} ${symbol} (${quelle}) -> Bild ${answer?.id ?? "?"}`);
    } catch (error) {
      this._log(`Upload fehlgeschlagen ${symbol}: ${errorText(error)}`);
    }
  }
}

/** Returns the charts that show this market, even if their broker uses another symbol, in the order of the page. */
function chartsOf(symbol: string): Element[] {
  return [...document.querySelectorAll("[data-tagebuch-symbol]")].filter((chart) => {
    const shown = chart.getAttribute("data-tagebuch-symbol") ?? "";
    return isSameMarket(shown, symbol) && chart.getBoundingClientRect().width > MIN_WIDTH;
  });
}

/**
 * Returns true if no dialog or other window covers the middle of the chart or its newest bars. The screenshot would
 * show that window instead of the bars.
 */
function isSeen(chart: Element): boolean {
  const { left, top, width, height } = chart.getBoundingClientRect();
  const panel = chart.closest("section") ?? chart;
  return [0.5, 0.8].every((part) => {
    const upmost = document.elementFromPoint(left + width * part, top + height / 2);
    return upmost !== null && panel.contains(upmost);
  });
}

function placeOf(chart: Element) {
  const { left, top, width, height } = chart.getBoundingClientRect();
  return {
    x: Math.max(0, Math.round(left)),
    y: Math.max(0, Math.round(top)),
    width: Math.round(width),
    height: Math.round(height),
  };
}
