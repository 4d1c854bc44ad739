import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { toast } from "../../ui/toast";
import { createPersistedStore, flushPersistedStores } from "./create-store";

const KEY = "brantel-zones-v1";
const initial = () => ({ names: ["a"], byPanel: {} as Record<string, number>, count: 1, note: null as string | null });
const makeStore = () => createPersistedStore({ key: KEY }, () => ({ ...initial(), add: () => "added" }));
const stored = () => JSON.parse(localStorage.getItem(KEY) ?? "null");

/** Replaces localStorage, because the methods of the real one can't be spied on. */
function watchStorage(write: (key: string, text: string) => void) {
  const real = localStorage;
  const setItem = vi.fn(write);
  vi.stubGlobal("localStorage", { getItem: (key: string) => real.getItem(key), setItem });
  return setItem;
}

beforeEach(() => localStorage.clear());
afterEach(() => vi.unstubAllGlobals());

test.each([
  ["nothing is stored", null, {}],
  ["the stored text isn't JSON", "{", {}],
  ["the stored value isn't a record", "5", {}],
  ["two fields have a wrong type", { names: null, byPanel: [], count: 2 }, { count: 2 }],
  ["records are stored instead of a number and of null", { count: { a: 1 }, note: { toString: 5 } }, {}],
  ["a field has the name of an action", { add: "gone", note: "kept" }, { note: "kept" }],
  ["the store doesn't know the field", { later: true }, { later: true }],
])("a store starts with its valid stored fields, and with defaults for all others: %s", (_, value, expected) => {
  if (value !== null)
    localStorage.setItem(KEY, typeof value === "string" ? value : JSON.stringify({ state: value, version: 0 }));
  const store = makeStore();
  expect(store.getState()).toMatchObject({ ...initial(), ...expected });
  expect(store.getState().add()).toBe("added");
});

test("only real changes are written, and a reload uses the stored fields, with defaults for all others", () => {
  const store = makeStore();
  const storage = localStorage;
  const write = watchStorage((key, text) => storage.setItem(key, text));
  store.setState({ count: 5 });
  expect(stored()).toEqual({ state: { ...initial(), count: 5 }, version: 0 });
  store.setState((state) => state);
  store.setState({ count: 5 });
  expect(write).toHaveBeenCalledTimes(1);

  storage.setItem(KEY, JSON.stringify({ state: { note: "restored" }, version: 0 }));
  store.rehydrate();
  expect(store.getState()).toMatchObject({ ...initial(), note: "restored" });
  expect(write).toHaveBeenCalledTimes(1);
});

test("if the storage is full, the store works on, warns the user once, and is stored as soon as there is room", () => {
  const store = makeStore();
  const storage = localStorage;
  let isFull = true;
  watchStorage((key, text) => {
    if (isFull) throw new DOMException("full", "QuotaExceededError");
    storage.setItem(key, text);
  });
  store.setState({ count: 6 });
  const told = toast.list();
  store.setState({ count: 7 });
  expect([store.getState().count, store.isStored(), told.length]).toEqual([7, false, 1]);
  expect(toast.list()).toBe(told);
  isFull = false;
  expect(flushPersistedStores()).toBe(true);
  expect([stored().state.count, store.isStored(), toast.list()]).toEqual([7, true, []]);
});

test("changes within the delay are written together, at the latest when the page ends", () => {
  vi.useFakeTimers();
  const store = createPersistedStore({ key: KEY, writeDelayMs: 200 }, initial);
  store.setState({ count: 2 });
  store.setState({ count: 3 });
  expect(stored()).toBeNull();
  vi.advanceTimersByTime(200);
  expect(stored().state.count).toBe(3);
  store.setState({ count: 4 });
  window.dispatchEvent(new Event("pagehide"));
  expect(stored().state.count).toBe(4);

  store.setState({ count: 5 });
  localStorage.setItem(KEY, JSON.stringify({ state: { count: 9 }, version: 0 }));
  store.rehydrate();
  vi.advanceTimersByTime(200);
  expect(stored().state.count).toBe(9);
  vi.useRealTimers();
});

test("fields that aren't stored keep their values during a reload of the store, and their changes write nothing", () => {
  const store = createPersistedStore({ key: KEY, stored: ({ count }) => ({ count }) }, initial);
  const storage = localStorage;
  const write = watchStorage((key, text) => storage.setItem(key, text));
  store.setState({ note: "open" });
  store.rehydrate();
  expect(store.getState()).toMatchObject({ count: 1, note: "open" });
  expect(write).not.toHaveBeenCalled();
  store.setState({ count: 2 });
  expect(write).toHaveBeenCalledOnce();
});

test("a store that can't read its record starts with the defaults, logs an error, and keeps the unread fields", () => {
  const told = vi.spyOn(console, "error").mockImplementation(() => {});
  localStorage.setItem(KEY, JSON.stringify({ state: { names: ["mine"], size: 5 }, version: 0 }));
  const merge = () => {
    throw new Error("odd");
  };
  const store = createPersistedStore({ key: KEY, merge }, () => ({ size: 1, names: [] as string[] }));
  expect(store.getState()).toEqual({ size: 1, names: [] });
  expect(told).toHaveBeenCalledOnce();
  store.setState({ size: 2 });
  expect(stored().state).toEqual({ names: ["mine"], size: 2 });
  expect(store.isStored()).toBe(false);
});

test("a damaged text is moved to another key, so that the store can be stored again", () => {
  localStorage.setItem(KEY, '{"state":{"nam');
  const store = makeStore();
  expect(store.isStored()).toBe(false);
  store.setState({ count: 3 });
  expect(store.isStored()).toBe(true);
  expect(localStorage.getItem(`terminal.user-mark.unread.${KEY}`)).toBe('{"state":{"nam');
});
