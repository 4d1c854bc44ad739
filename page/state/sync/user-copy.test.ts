import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../src/page-api/types";
import { DRAWINGS_WORKSPACE, DrawingsStore } from "../../chart/drawings/drawings-store";
import { setLanguage } from "../../texts";
import { toast } from "../../ui/toast";
import { registeredCopies, type ServerCopy } from "../storage/server-copies";
import { installHost, serverOf } from "../test-host";
import { keepUserCopy } from "./user-copy";

const source = registeredCopies.find(({ name }) => name === DRAWINGS_WORKSPACE) as ServerCopy<unknown>;
const pass = () => vi.advanceTimersByTimeAsync(5_000);
let end = () => {};

beforeEach(async () => {
  vi.useFakeTimers();
  await setLanguage("en");
});
afterEach(() => {
  end();
  vi.useRealTimers();
});

test("the message about too many drawings stays true while the user deletes some, and disappears once they fit", async () => {
  let uploaded = 0;
  const save = ({ method, body }: ApiFetchRequest) => {
    if (method === "POST") uploaded = (body as { config: unknown[] }).config.length;
    return { workspaces: [] };
  };
  installHost({ api: serverOf({ "/api/workspaces": save }) });
  const draw = (symbol: string, count: number) => {
    const points = [{ time: 1, price: 1 }];
    for (let at = 0; at < count; at++)
      DrawingsStore.getState().addDrawing({ type: "horizontal", panelId: "chart-main", symbol, color: "#fff", points });
  };
  const remove = (name: string) => DrawingsStore.getState().clear(({ symbol }) => symbol === name);
  const messages = () => toast.list().map(({ text }) => /[A-Z]{6} .*\)/.exec(text)?.[0]);

  for (const [symbol, count] of [
    ["XAUUSD", 1_400],
    ["EURUSD", 1_300],
    ["GBPUSD", 1_200],
  ] as const)
    draw(symbol, count);
  end = keepUserCopy(source);
  await pass();
  expect(messages()).toEqual(["XAUUSD (1400), EURUSD (1300), GBPUSD (1200)"]);
  remove("XAUUSD");
  await pass();
  expect(messages()).toEqual(["EURUSD (1300), GBPUSD (1200)"]);
  remove("EURUSD");
  await pass();
  expect([messages(), uploaded]).toEqual([[], 1_200]);

  // A closed message doesn't come back with the next drawing.
  draw("XAUUSD", 2_000);
  await pass();
  const [message] = toast.list();
  toast.dismiss(message?.id ?? "missing");
  draw("XAUUSD", 1);
  await pass();
  expect([message?.tone, messages()]).toEqual(["warning", []]);
});
