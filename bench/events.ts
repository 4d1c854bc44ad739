import { Terminal } from "../e2e/terminal";
import type { Row } from "./row";
import { meanOf, scrolledFrames } from "./scroll";

const SECONDS = 4;
const HOUR = 3_600_000;
/** The time range of the entries. Both panels can show 90 days. */
const SPAN_MS = 85 * 24 * HOUR;

const rowOf = (name: string, few: number, many: number, scroll: (count: number) => Promise<number>): Row => ({
  name,
  unit: "ms",
  against: `a list of ${few}`,
  measure: async () => ({ baseline: await scroll(few), value: await scroll(many) }),
});

export const row = [
  rowOf("Time between frames while 5,000 calendar events scroll", 200, 5000, (count) =>
    scrollPanel("tools.calendar", "Kalender", count, ({ world }) => {
      for (let at = 0; at < count; at++)
        world.server.calendar.plan({
          title: `Termin ${at}`,
          at: world.clock.now() + (at / count) * SPAN_MS,
          markets: ["XAUUSD"],
        });
    }),
  ),
  rowOf("Time between frames while 1,500 news scroll", 100, 1500, (count) =>
    scrollPanel("tools.news", "News", count, ({ world }) => {
      for (let at = 0; at < count; at++) {
        const published = new Date(world.clock.now() - HOUR - (at / count) * SPAN_MS).toISOString();
        world.server.calendar.news.push({
          schicht: "news",
          eventId: `viele-${at}`,
          zeitUtc: published,
          zeitGenau: true,
          titel: `Nachricht ${at}`,
          land: "US",
          maerkte: ["XAUUSD"],
          wirkung: "mittel",
          sourcePublishedAtUtc: published,
          receivedAtUtc: published,
          quelle: "Marktticker",
          quelleUrl: null,
          quelleLizenz: null,
          verifizierung: "lizenzierte_agentur",
          version: 1,
        });
      }
    }),
  ),
];

/**
 * Opens a panel and shows all entries, as a user can do with its buttons. Returns the mean time between frames while
 * scrolling.
 */
async function scrollPanel(
  command: string,
  name: string,
  count: number,
  fill: (terminal: Terminal) => void,
): Promise<number> {
  const terminal = await Terminal.prepare();
  try {
    fill(terminal);
    await terminal.start();
    await terminal.usable();
    await terminal.shell.clickMenu(command);
    const panel = terminal.page.getByRole("tabpanel", { name });
    await panel.getByRole("radio", { name: "90 Tage" }).click();
    const entries = panel.locator("section li");
    const more = panel.getByRole("button", { name: "Weitere Termine anzeigen" });
    await entries.first().waitFor();
    while ((await entries.count()) < count) await more.click();
    await terminal.page.waitForTimeout(2000);
    return meanOf(await scrolledFrames(terminal.page, '[data-list="events"]', SECONDS * 1000));
  } finally {
    await terminal.close();
  }
}
