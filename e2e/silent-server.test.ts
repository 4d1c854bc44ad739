import { expect, test } from "vitest";
import de from "../page/texts/de.json";
import type { Fault } from "../standins/http";
import { launch } from "./harness";

/** Faults in which the server itself doesn't answer. At most, a gateway or a firewall answers in its place. */
const FAULTS: Record<string, Fault> = {
  "never answers": { hang: true },
  "is behind a broken gateway": { status: 502, body: "<!doctype html><title>Bad Gateway</title>" },
  "is behind a busy gateway": { status: 503, body: "upstream connect error or disconnect/reset before headers" },
  "is behind a company's firewall": { status: 403, body: "<!doctype html><title>Access denied</title>" },
};

/** Texts that may be shown only if the server, an exchange or an account has confirmed them. */
const CLAIMS: readonly string[] = [
  de.chart.noBrokerTitle,
  de.chart.noBrokerTag,
  de.chart.noBrokerButton,
  de.chart.noMatchingSourceTitle,
  de.watchlist.noBrokerHint,
  de.trade.connectionMissing,
  de.trade.noConnectionForSymbol,
  de.cryptoTrade.err.notConnected,
  de.cryptoTrade.err.idempotencyUnavailable,
  de.positions.empty,
  de.positions.kryptoEmpty,
  de.pending.mtNoConnections,
  de.pending.mtReportedEmpty,
  de.pending.listEmpty,
  de.history.noBroker,
  de.history.empty,
  de.account.noBroker,
  de.tagebuch.leer,
  de.coach.noBroker,
  de.coach.noDeals,
  de.calendar.empty,
  de.calendar.dayEmpty,
  de.newsFeed.empty,
  de.newsFeed.noSource,
  de.whale.keineMeldungen,
  de.orderflow.referenceNoBroker,
  "Verbinde einen",
];
const claimsIn = (shown: string): string[] => [
  ...CLAIMS.filter((text) => text.split(/\{\{\w+\}\}/).every((part) => shown.includes(part))),
  ...(shown.match(/.*(anmelde|einlogge).*/gi) ?? []),
];

test("while the server is silent, no panel says anything that only the server can know", async () => {
  const terminal = await launch({ connected: 0, exchanges: ["bitget", "kraken"] });
  const { page, shell, world } = terminal;
  // Without a known user, the page would show the sign-in screen.
  await terminal.usable();
  const items = (await shell.menu()).flatMap(({ items = [] }) =>
    items.flatMap((item) => [item, ...(item.items ?? [])]),
  );
  const panels = items.map(({ id }) => id).filter((id) => id.startsWith("panels.toggle"));
  const said: Record<string, string[]> = {};
  for (const [name, fault] of Object.entries(FAULTS)) {
    world.server.fail("*", fault);
    await page.reload();
    await page.getByRole("tab").first().waitFor();
    for (const panel of panels) await shell.clickMenu(panel);
    await page.getByText(de.auth.serverSilent).first().waitFor();
    // A panel waits this long for accounts that may still appear.
    await page.waitForTimeout(2500);
    const claims = new Set<string>();
    for (const panel of panels) {
      await shell.clickMenu(panel);
      for (const claim of claimsIn(await page.locator("body").innerText())) claims.add(claim);
    }
    said[name] = [...claims];
  }
  expect(said).toEqual(Object.fromEntries(Object.keys(FAULTS).map((name) => [name, []])));
});
