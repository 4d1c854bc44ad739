import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createPersistedStore } from "./create-store";
import { endUnnamedStorage, handStorageTo, UNNAMED } from "./user-storage";

/** A fake localStorage with limited room. It ignores writes after `writesLeft`, as if the program had been killed. */
const storage = {
  texts: new Map<string, string>(),
  room: Number.POSITIVE_INFINITY,
  writesLeft: Number.POSITIVE_INFINITY,
};
const sizeOf = (texts: Map<string, string>) =>
  [...texts].reduce((sum, [key, text]) => sum + key.length + text.length, 0);

function write(change: (texts: Map<string, string>) => void): void {
  if (storage.writesLeft-- <= 0) return;
  const next = new Map(storage.texts);
  change(next);
  if (sizeOf(next) > storage.room) throw new DOMException("full", "QuotaExceededError");
  storage.texts = next;
}

const Store = createPersistedStore({ key: "brantel-zones-v1" }, () => ({ drawing: "none" }));
const drawing = () => Store.getState().drawing;
const Commands = createPersistedStore<{ commands: Record<string, { name: string }> }>(
  { key: "terminal.user-mark.open-commands" },
  () => ({ commands: {} }),
);

beforeEach(() => {
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => storage.texts.get(key) ?? null,
    setItem: (key: string, text: string) => write((texts) => texts.set(key, text)),
    removeItem: (key: string) => write((texts) => texts.delete(key)),
    key: (at: number) => [...storage.texts.keys()][at] ?? null,
    get length() {
      return storage.texts.size;
    },
  });
  Object.assign(storage, { texts: new Map(), room: Number.POSITIVE_INFINITY, writesLeft: Number.POSITIVE_INFINITY });
  Store.rehydrate();
  Commands.rehydrate();
  handStorageTo("anna");
  Store.setState({ drawing: "anna's" });
});
afterEach(() => vi.unstubAllGlobals());

test("no user's data is lost if the program is killed at any moment of a change of users", () => {
  handStorageTo("bert");
  Store.setState({ drawing: "bert's" });
  const before = storage.texts;
  for (let writes = 0; writes < 10; writes++) {
    Object.assign(storage, { texts: before, writesLeft: writes });
    handStorageTo("anna");
    storage.writesLeft = Number.POSITIVE_INFINITY;
    Store.rehydrate();
    handStorageTo("bert");
    expect(drawing()).toBe("bert's");
    handStorageTo("anna");
    expect(drawing()).toBe("anna's");
  }
});

test("if there is no room to set a user's data aside, the next user neither sees nor changes that data", () => {
  storage.room = sizeOf(storage.texts) + 5;
  handStorageTo("bert");
  expect(drawing()).toBe("none");
  Store.setState({ drawing: "bert's" });
  expect(Store.isStored()).toBe(false);
  handStorageTo("anna");
  expect(drawing()).toBe("anna's");
});

test("commands without a known outcome are still known when the server names the user later", () => {
  Commands.setState({ commands: { first: { name: "Sell" } } });
  endUnnamedStorage();
  handStorageTo(UNNAMED);
  expect(Commands.getState().commands).toEqual({});
  Commands.setState({ commands: { second: { name: "Buy" } } });
  handStorageTo("anna");
  expect(Commands.getState().commands).toEqual({ first: { name: "Sell" }, second: { name: "Buy" } });
  expect(drawing()).toBe("anna's");
});
