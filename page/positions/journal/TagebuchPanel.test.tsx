import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { closeNote, NoteDeskStore } from "../../state/notes/note-desk";
import { installHost, later, serverOf } from "../../state/test-host";
import { NoteDialog } from "../notes/NoteDialog";
import { TagebuchPanel } from "./TagebuchPanel";

const OPENED = Date.UTC(2026, 0, 5);
const POSITION = {
  schluessel: "p1",
  instrument: "EURUSD",
  richtung: "long",
  eroeffnetMs: OPENED,
  geschlossenMs: OPENED + 60_000,
  ergebnis: { betrag: 12.5, waehrung: "EUR" },
  kontoId: "A",
  quelle: "mt5",
};
const NOTE = {
  id: "n",
  kontoId: "A",
  quelle: "mt5",
  symbol: "EURUSD",
  positionKey: "p1",
  zeitMs: OPENED,
  notiz: "Geduld",
  tags: [],
};

let accounts: () => unknown;
let analysis: () => unknown;
let notes: () => unknown;
let server: ReturnType<typeof serverOf>;

beforeEach(() => {
  vi.useFakeTimers({ now: OPENED + 86_400_000 });
  accounts = () => ({ kind: "accounts", accounts: [{ id: "A", name: "Nordwind" }] });
  analysis = () => ({ positionen: [POSITION], abgeschlossen: 1, offen: 0, kennzahlen: [] });
  notes = () => ({ notizen: [NOTE] });
  server = serverOf({
    "/api/personal-journal": () => accounts(),
    "/api/personal-journal/analyse": () => analysis(),
    "/api/personal-journal/notiz": () => notes(),
    "/api/personal-journal/screenshot": () => ({ bilder: [] }),
  });
  installHost({ api: server });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const open = async () => {
  render(<TagebuchPanel />);
  await pass(10);
};
const reload = async () => {
  fireEvent.click(screen.getByRole("button", { name: "Jetzt nachladen" }));
  await pass(10);
};
const editors = () => screen.queryAllByRole("button", { name: /Notiz zu dieser Position/ }).length;

test("notes can be edited only after they were loaded, and known notes stay when later requests fail", async () => {
  notes = () => Promise.reject(502);
  await open();
  expect([screen.queryByText("EURUSD") !== null, editors()]).toEqual([true, 0]);
  notes = () => ({ notizen: [NOTE] });
  await reload();
  expect([screen.queryByText(/Geduld/) !== null, editors()]).toEqual([true, 1]);
  notes = () => ({});
  analysis = () => Promise.reject(500);
  await reload();
  expect([screen.queryByText(/Geduld/) !== null, editors()]).toEqual([true, 1]);
  expect(screen.getByRole("alert").textContent).toMatch(/nicht erreichbar/);
});

test("a saved note is shown at once, and the answer to an earlier request doesn't remove it", async () => {
  await open();
  const old = later<unknown>();
  notes = () => old.promise;
  await pass(60_000);
  notes = () => Promise.reject(503);
  fireEvent.click(screen.getByRole("button", { name: /Notiz zu dieser Position/ }));
  const dialog = render(<NoteDialog open request={NoteDeskStore.getState().request} onClose={closeNote} />);
  fireEvent.change(screen.getByRole("textbox", { name: /^Notiz zu/ }), { target: { value: "Geduld und Plan" } });
  const answers = notes;
  notes = () => ({ ok: true, id: "n" });
  fireEvent.click(screen.getByRole("button", { name: "Speichern" }));
  notes = answers;
  await pass(10);
  dialog.unmount();
  old.settle({ notizen: [NOTE] });
  await pass(10);
  expect(document.querySelector("table")?.textContent).toContain("Geduld und Plan");
});

test("notes are loaded back to the opening of the oldest position, even if that was before the period", async () => {
  analysis = () => ({ positionen: [{ ...POSITION, eroeffnetMs: OPENED - 100 * 86_400_000 }] });
  await open();
  expect(server.asked).toContain("GET /api/personal-journal/notiz?tage=180");
});

test("the sum of all trades isn't shown above the trades that the user searches for", async () => {
  const sum = { waehrung: "USD", summe: -23_925.12, trefferquote: 0.42, profitFaktor: 0.81, maxDrawdown: 25_453.27 };
  analysis = () => ({ positionen: [POSITION], abgeschlossen: 1, offen: 0, kennzahlen: [sum] });
  await open();
  const sums = () => screen.queryAllByText(/23.925/).length;
  expect(sums()).toBe(1);
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "eur" } });
  await pass(10);
  expect([sums(), screen.queryAllByText("EURUSD").length]).toEqual([0, 1]);
});

test("if the accounts' names can't be loaded, they are requested again automatically", async () => {
  const names = accounts;
  accounts = () => Promise.reject(502);
  await open();
  accounts = names;
  await pass(5000);
  expect(screen.getByRole("option", { name: "Nordwind" })).toBeTruthy();
});

test("a user who isn't signed in sees a message that says so", async () => {
  analysis = () => Promise.reject(401);
  await open();
  expect(screen.getByRole("alert").textContent).toMatch(/Bitte im Terminal anmelden/);
});

test.each([
  ["Konto", "1"],
  ["Zeitraum", "0"],
])("after a change of '%s', the former data disappears, even if the server doesn't answer", async (label, at) => {
  accounts = () => ({ kind: "accounts", accounts: [{ id: "B", name: "Bergstein" }] });
  await open();
  analysis = () => new Promise(() => {});
  fireEvent.change(screen.getByRole("combobox", { name: label }), { target: { value: at } });
  await pass(10);
  expect([screen.queryByText("EURUSD"), screen.queryByText("lädt …") !== null]).toEqual([null, true]);
  analysis = () => Promise.reject(500);
  await pass(120_000);
  expect([screen.queryByText("EURUSD"), screen.getByRole("alert").textContent]).toEqual([
    null,
    expect.stringMatching(/nicht erreichbar/),
  ]);
});

test("if one answer can't hold all notes, the newest are loaded, and older notes can't be replaced", async () => {
  const old = { ...POSITION, schluessel: "p0", eroeffnetMs: OPENED - 60 * 86_400_000 };
  analysis = () => ({ positionen: [POSITION, old], abgeschlossen: 2, offen: 0, kennzahlen: [] });
  const { fetch } = server;
  const asked: number[] = [];
  server.fetch = async (request) => {
    const { pathname, searchParams } = new URL(request.url);
    if (!pathname.endsWith("notiz")) return fetch(request);
    const days = Number(searchParams.get("tage"));
    asked.push(days);
    return days > 50 ? { status: 0, ok: false, error: "response too large" } : fetch(request);
  };
  await open();
  expect([screen.queryByText(/Geduld/) !== null, editors()]).toEqual([true, 1]);
  expect(screen.getByText(/^ohne Notizen vor /)).toBeTruthy();
  await pass(60_000);
  expect(asked).toEqual([90, 45, 45]);
});

test("the unknown note of a position that was opened over a year ago can't be replaced", async () => {
  const old = { ...POSITION, schluessel: "p0", eroeffnetMs: OPENED - 400 * 86_400_000 };
  analysis = () => ({ positionen: [POSITION, old], abgeschlossen: 2, offen: 0, kennzahlen: [] });
  await open();
  expect(editors()).toBe(1);
});
