import { expect, test } from "vitest";
import { t } from "../../texts";
import { allowedCoachCommand, coachActionLabel } from "./coach-command";
import { readCoachAnswer, readGradeCard } from "./coach-reply";
import { coachFailure } from "./coach-request";
import { selectScanSymbols } from "./market-scan";

test.each([
  ["trade.closeAll", null],
  ["layout.reset.", null],
  ["constructor", null],
  ["panels.toggleNews", "panels.toggleNews"],
  ["chart.open: btcusdt :h4", "chart.open:BTCUSDT:H4"],
  ["chart.open:BTCUSD:M2", null],
  ["chart.open:BTCUSD:H4:H4", null],
  ["chart.open:B", null],
  ["chart.open:A.BCDEFGHIJKLMNOPQRS", "chart.open:A.BCDEFGHIJKLMNOPQRS"],
  ["favorites.add:BTCUSD:H4", null],
  ["favorites.add:BTC USD", null],
])("the command %s is allowed as %s", (command, allowed) => expect(allowedCoachCommand(command)).toBe(allowed));

test("suggested commands are described in words", () => {
  const labels = ["chart.open:BTCUSD", "chart.open:BTCUSD:H4", "favorites.add:BTCUSD", "broker.manage"];
  expect(labels.map((command) => coachActionLabel(t, command))).toEqual([
    "Chart öffnen: BTCUSD",
    "Chart öffnen: BTCUSD H4",
    "In die Watchlist: BTCUSD",
    "Verbindungen verwalten …",
  ]);
});

const NO_OFFER = { options: [], actions: [] };

test.each([
  [
    "actions and replies below its text",
    "Ja.\n\nAktionen: trade.closeAll | broker.manage\r\nOptionen: scan_ALL | Warum?\n",
    {
      text: "Ja.",
      options: [
        { kind: "scan", scope: "all" },
        { kind: "text", label: "Warum?" },
      ],
      actions: ["broker.manage"],
    },
  ],
  ["only one reply, which isn't offered", "Ja.\nOPTIONEN: a |", { ...NO_OFFER, text: "Ja.\nOPTIONEN: a |" }],
  ["five replies, which are too many", "OPTIONEN: a|b|c|d|e", { ...NO_OFFER, text: "OPTIONEN: a|b|c|d|e" }],
  ["only forbidden commands", "Ja.\nAKTIONEN: auth.logout", { ...NO_OFFER, text: "Ja." }],
  [
    "the keyword for actions before its last line",
    "AKTIONEN: broker.manage\nJa.",
    { ...NO_OFFER, text: "AKTIONEN: broker.manage\nJa." },
  ],
])("an answer with %s", (_, reply, answer) => expect(readCoachAnswer(reply)).toEqual(answer));

test("the number of actions and the length of replies are limited", () => {
  const commands = "panels.toggleNews|panels.toggleAi|panels.toggleDom|panels.toggleCalendar";
  expect(readCoachAnswer(`AKTIONEN:${commands}`).actions).toHaveLength(3);
  expect(readCoachAnswer(`OPTIONEN: ${"x".repeat(250)} | b`).options[0]).toEqual({
    kind: "text",
    label: "x".repeat(200),
  });
});

test.each([
  [0, 1],
  [7.5, 8],
  [10.6, 10],
  ["7", null],
])("the grade %s is shown as %s", (grade, shown) => {
  const card = { grade, summary: "s", tips: ["1", 2, "3", "4", "5", "6", "7", "8"] };
  const read = readGradeCard(`\`\`\`JSON\n${JSON.stringify(card)}\n\`\`\`\n`);
  const tips = ["1", "3", "4", "5", "6", "7"];
  expect(read).toEqual(shown && { grade: shown, summary: "s", strengths: [], weaknesses: [], tips });
});

test("a review in which the model repeats spaces without end is read at once", () => {
  expect(readGradeCard(`{"grade":1,"summary":"s"${" ".repeat(500_000)}`)).toBeNull();
});

test("a scan begins with the favourites, and contains each symbol only once", () => {
  const sources = {
    chartSymbol: "DAX40",
    favorites: ["xauusd", " btcusd ", ""],
    exchangeSymbols: ["BTCUSD", "ETHUSD"],
  };
  const missing = [t("coach.otherCoins")];
  expect(selectScanSymbols("exchange", sources)).toEqual({ rows: ["btcusd", "ETHUSD"], missing });
  expect(selectScanSymbols("all", sources)).toEqual({ rows: ["xauusd", "btcusd", "ETHUSD"], missing });
  expect(selectScanSymbols("chart", sources)).toEqual({ rows: ["DAX40"], missing: [] });
  const favorites = Array.from({ length: 20 }, (_, at) => `S${at}`);
  const cut = { rows: favorites.slice(0, 15), missing: ["S15", "S16", "S17", "S18", "S19"] };
  expect(selectScanSymbols("favorites", { ...sources, favorites })).toEqual(cut);
});

test.each([
  [401, "coach.errUnknown"],
  [429, "coach.errRate"],
  [500, "coach.errUnknown"],
  [502, "coach.errAi"],
  [503, "coach.errAi"],
])("a gateway's web page with the status %i leads to the message %s", (status, key) =>
  expect(coachFailure({ status, message: "HTTP", text: "<html>Sorry</html>" })).toBe(key),
);
