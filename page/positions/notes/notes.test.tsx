import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { closeNote, NoteDeskStore, type NoteRequest, openNote } from "../../state/notes/note-desk";
import { notesForTarget, parseNoteTags } from "../../state/notes/note-rules";
import type { JournalNote } from "../../state/server/journal-routes";
import { installHost, later } from "../../state/test-host";
import { NoteDialog } from "./NoteDialog";

const fetch = vi.fn();
const TARGET: NoteRequest = { quelle: "mt5", kontoId: "A", symbol: "EURUSD", seite: "short" };
const note = (id: string, patch: Partial<JournalNote> = {}): JournalNote => ({
  id,
  kontoId: "A",
  quelle: "mt5",
  symbol: "EURUSD",
  positionKey: null,
  zeitMs: Number(id.length),
  notiz: `text ${id}`,
  tags: ["short"],
  ...patch,
});

function Desk() {
  const request = NoteDeskStore((state) => state.request);
  return <NoteDialog open={request !== null} request={request} onClose={closeNote} />;
}

const settle = () => act(async () => {});
const open = async (request: NoteRequest) => {
  act(() => openNote(request));
  await settle();
};
const press = async (name: string) => {
  fireEvent.click(screen.getAllByRole("button", { name }).at(-1) as HTMLElement);
  await settle();
};
const field = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: /^Notiz zu dieser Position/ });
const sent = (method: string) => fetch.mock.calls.map(([request]) => request).filter((one) => one.method === method);

beforeEach(() => {
  installHost({ api: { fetch } });
  fetch.mockReset().mockImplementation(async ({ method }) => ({
    ok: true,
    status: 200,
    data: method === "GET" ? { notizen: [note("a/1&x"), note("b", { kontoId: "B" })] } : { ok: true, id: 9 },
  }));
  render(<Desk />);
});
afterEach(() => {
  act(closeNote);
  cleanup();
  delete window.terminal;
});

test.each([
  ["a, b, a, , long", "short", ["short", "a", "b", "long"]],
  ["x".repeat(45), "unbekannt", ["x".repeat(40)]],
  [
    Array.from({ length: 25 }, (_, at) => at).join(),
    "long",
    ["long", ...Array.from({ length: 19 }, (_, at) => `${at}`)],
  ],
] as const)("the tags for the typed text %s and the side %s", (typed, side, tags) => {
  expect(parseNoteTags(typed, side)).toEqual(tags);
});

test("notes are shared between exchanges, but not between MetaTrader accounts", () => {
  const crypto = { quelle: "bitget-futures" };
  const notes = [note("a"), note("bb", { kontoId: "B" }), note("c", crypto), note("dd", { ...crypto, kontoId: "okx" })];
  const idsFor = (target: NoteRequest) => notesForTarget(notes, target).map(({ id }) => id);
  expect(idsFor(TARGET)).toEqual(["a"]);
  expect(idsFor({ ...TARGET, quelle: "bitget-futures" })).toEqual(["dd", "c"]);
});

test("a note that couldn't be saved stays in the editor, even after the editor was closed, until it is saved", async () => {
  await open(TARGET);
  expect(screen.getByText(/text a/)).toBeTruthy();
  expect(screen.queryByText(/text b/)).toBeNull();
  fireEvent.change(field(), { target: { value: " too early " } });
  fetch.mockResolvedValueOnce({ ok: true, status: 200, data: { ok: false } });
  await press("Speichern");
  expect(screen.getByRole("status").textContent).toMatch(/^Vom Server nicht bestätigt/);
  await press("Schliessen");
  await open({ ...TARGET });
  expect(field().value).toBe(" too early ");
  await press("Speichern");
  expect(sent("POST").at(-1).body).toMatchObject({ notiz: "too early", tags: ["short"], symbol: "EURUSD" });
  expect([screen.getByRole("status").textContent, field().value]).toEqual(["Gespeichert", ""]);
  expect(screen.getByText(/too early/)).toBeTruthy();
  await press("Notiz löschen");
  expect(sent("DELETE").at(-1).url).toContain(`notiz?id=${encodeURIComponent("a/1&x")}`);
});

test("a position's own note is replaced when it is saved, even by an empty text", async () => {
  const onGespeichert = vi.fn();
  const vorbelegung = { notiz: "old", tags: ["short", "plan"] };
  await open({ ...TARGET, positionKey: "k", vorbelegung, onGespeichert });
  expect([field().value, sent("GET").length]).toEqual(["old", 0]);
  fireEvent.change(field(), { target: { value: "" } });
  await press("Speichern");
  expect(sent("POST").at(-1).body).toMatchObject({ positionKey: "k", notiz: "", tags: ["short", "plan"] });
  expect([onGespeichert.mock.calls.length, screen.queryByRole("dialog")]).toEqual([1, null]);
});

test.each([
  ["adds the new note to the old one", 9, ["old"]],
  ["replaces the old note", "old", []],
  ["doesn't name the new note", undefined, []],
])("a position has only one note of its own, even if the server %s", async (_case, id, deleted) => {
  fetch.mockResolvedValue({ ok: true, status: 200, data: { ok: true, id } });
  await open({ ...TARGET, positionKey: "k", vorbelegung: note("old", { positionKey: "k" }) });
  fireEvent.change(field(), { target: { value: "new" } });
  await press("Speichern");
  expect(sent("DELETE").map(({ url }) => new URL(url).searchParams.get("id"))).toEqual(deleted);
});

test("a draft never overwrites a note that was changed in the meantime", async () => {
  const own = { ...TARGET, positionKey: "k" };
  const stored = (notiz: string) => ({ notiz, tags: ["short"] });
  const type = (value: string) => fireEvent.change(field(), { target: { value } });
  const opened = async (notiz: string) => {
    await open({ ...own, vorbelegung: stored(notiz) });
    return [field().value, screen.queryByText(/inzwischen neu geschrieben/) !== null];
  };
  await opened("first");
  type("first!");
  type("first");
  await press("Schliessen");
  // The user changed the text and then restored it, so there is no draft.
  expect(await opened("second")).toEqual(["second", false]);
  type("mine");
  await press("Schliessen");
  expect(await opened("third")).toEqual(["third", true]);
  await press("Entwurf übernehmen");
  expect(field().value).toBe("mine");

  // The stored note changes while the editor is open.
  let newest = stored("third");
  act(closeNote);
  await open({ ...own, neueste: () => newest });
  newest = stored("fourth");
  await press("Speichern");
  expect([field().value, sent("POST")]).toEqual(["fourth", []]);
  await press("Entwurf übernehmen");
  await press("Speichern");
  expect(sent("POST").at(-1).body).toMatchObject({ notiz: "mine" });
});

test("a note about a position without an opening time gets the current time", async () => {
  await open({ ...TARGET, positionKey: "k", zeitMs: Number.NaN });
  await press("Speichern");
  expect(sent("POST").at(-1).body.zeitMs).toBeGreaterThan(0);
});

test("a note that was saved before the list arrived stays on top, and a failed list isn't shown as empty", async () => {
  const list = later<unknown>();
  fetch.mockReturnValueOnce(list.promise);
  await open(TARGET);
  fireEvent.change(field(), { target: { value: "quick" } });
  await press("Speichern");
  await act(async () => list.settle({ ok: true, status: 200, data: { notizen: [note("a")] } }));
  expect(screen.getAllByRole("listitem").map(({ textContent }) => textContent)).toEqual([
    expect.stringContaining("quick"),
    expect.stringContaining("text a"),
  ]);
  act(closeNote);
  fetch.mockResolvedValueOnce({ ok: false, status: 502 });
  await open({ ...TARGET });
  expect(screen.queryByText(/^(Noch keine Notiz|…)/)).toBeNull();
});

test("after a lost answer, saving again doesn't add a second note, and deleting again succeeds", async () => {
  const stored: JournalNote[] = [];
  let isAnswerLost = true;
  fetch.mockImplementation(async ({ method, body }) => {
    if (method === "GET") return { ok: true, status: 200, data: { notizen: stored } };
    if (method === "DELETE" && stored.length === 0) return { ok: false, status: 404, data: { error: "not_found" } };
    if (method === "DELETE") stored.length = 0;
    else stored.push({ ...note("n"), ...body });
    return isAnswerLost ? { ok: false, status: 504 } : { ok: true, status: 200, data: { ok: true, id: "n" } };
  });
  await open(TARGET);
  fireEvent.change(field(), { target: { value: "once" } });
  await press("Speichern");
  await press("Schliessen");
  isAnswerLost = false;
  await open({ ...TARGET });
  await press("Speichern");
  expect(stored).toHaveLength(1);
  expect([screen.getByRole("status").textContent, screen.getAllByRole("listitem").length]).toEqual(["Gespeichert", 1]);

  isAnswerLost = true;
  await press("Notiz löschen");
  await press("Notiz löschen");
  expect(screen.queryByRole("listitem")).toBeNull();
});
