import { expect, test } from "vitest";
import type { JournalNote, JournalPosition } from "../../state/server/journal-routes";
import { readAnalysis, readNotes } from "../journal-records";
import { formatJournalDuration, hasWords, JournalIndex, searchText } from "./journal-rules";

const OPENED = 10_000_000;
const CLOSED = 20_000_000;
const AROUND = 180_000;
const POSITION = {
  schluessel: "p1",
  instrument: "btc/usdt",
  richtung: "long",
  eroeffnetMs: OPENED,
  geschlossenMs: CLOSED,
  kontoId: "bitget|futures",
} as JournalPosition;

const picture = (id: string, zeitMs: number, more: object = {}) => ({
  id,
  kontoId: "bitget",
  symbol: "BTCUSD",
  ereignis: "offen",
  zeitMs,
  ...more,
});

test("pictures are matched to a position by account, symbol and time, and open positions get further pictures", () => {
  const index = new JournalIndex(
    [
      picture("last", CLOSED + AROUND),
      picture("first", OPENED - AROUND),
      picture("too early", OPENED - AROUND - 1),
      picture("too late", CLOSED + AROUND + 1),
      picture("other coin", OPENED, { symbol: "ETHUSD" }),
      picture("other account", OPENED, { kontoId: "okx" }),
    ].map((each) => ({ ...each, ereignis: "manuell" })),
    [],
    [],
  );
  const found = (position: JournalPosition) =>
    index.screenshotsForPosition(position, CLOSED + AROUND).map(({ id }) => id);
  expect(found(POSITION)).toEqual(["first", "last"]);
  expect(found({ ...POSITION, geschlossenMs: null })).toEqual(["first", "last", "too late"]);
});

test("trades within minutes of each other have separate pictures", () => {
  const trade = (schluessel: string, eroeffnetMs: number, geschlossenMs: number | null) =>
    ({ ...POSITION, schluessel, eroeffnetMs, geschlossenMs }) as JournalPosition;
  const trades = [trade("a", 0, 60_000), trade("b", 70_000, 130_000), trade("c", 135_000, null)];
  const pictures = trades.flatMap(({ schluessel, eroeffnetMs, geschlossenMs }) => [
    picture(`${schluessel} opened`, eroeffnetMs + 2000),
    ...(geschlossenMs === null
      ? []
      : [picture(`${schluessel} closed`, geschlossenMs + 2000, { ereignis: "geschlossen" })]),
  ]);
  const index = new JournalIndex(pictures, [], trades);
  expect(trades.map((each) => index.screenshotsForPosition(each, 200_000).map(({ id }) => id))).toEqual([
    ["a opened", "a closed"],
    ["b opened", "b closed"],
    ["c opened"],
  ]);
});

test("a position's own note is found whatever its time, and isn't shown for other positions", () => {
  const note = (id: string, positionKey: string | null, zeitMs = OPENED) =>
    ({ ...picture(id, zeitMs), positionKey, notiz: id, tags: [] }) as unknown as JournalNote;
  const index = new JournalIndex([], [note("near", null), note("other", "p2"), note("own", "p1", 0)], []);
  const { eigene, weitere } = index.matchJournalNotes(POSITION, 0);
  expect([eigene?.id, weitere.map(({ id }) => id)]).toEqual(["own", ["near"]]);
  const text = searchText(POSITION, "Bitget", { eigene, weitere });
  expect([hasWords(text, "OWN btc"), hasWords(text, "own eth")]).toEqual([true, false]);
});

test.each([
  [59, "59 min"],
  [90, "1.5 h"],
  [2880, "2 d"],
])("%d minutes are shown as %s", (minutes, expected) => {
  expect(formatJournalDuration({ eroeffnetMs: 0, geschlossenMs: minutes * 60_000 }, "open")).toBe(expected);
});

test("a closed position doesn't count as open if the server sends numbers as strings", () => {
  const closed = { schluessel: "a", eroeffnetMs: "1000", geschlossenMs: "2000" };
  expect(readAnalysis({ positionen: [closed], abgeschlossen: "1", offen: "0" })).toMatchObject({
    positionen: [{ eroeffnetMs: 1000, geschlossenMs: 2000 }],
    abgeschlossen: 1,
  });
});

test("an invalid entry is skipped, and an answer without a list doesn't count as an empty list", () => {
  const odd = [null, 7, { instrument: "X" }, { schluessel: "a", ergebnis: { betrag: "-3.5", waehrung: "EUR" } }];
  expect(readAnalysis({ positionen: odd })?.positionen).toMatchObject([
    { schluessel: "a", geschlossenMs: null, ergebnis: { betrag: -3.5, waehrung: "EUR" } },
  ]);
  expect([readAnalysis({ ok: true }), readNotes({ notizen: "none" })]).toEqual([null, null]);
});
