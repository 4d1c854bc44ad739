import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  BRIDGE_SERVER_URLS,
  createBridgeServerWahl,
  isBridgeServerUp,
  kandidatenFuer,
  MERK_MS,
} from "./bridge-server-wahl";

const [MAIN, FALLBACK] = BRIDGE_SERVER_URLS as [string, string];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ["the fallback address", FALLBACK, [FALLBACK, MAIN]],
  ["capitals and the default port", FALLBACK.replace("bridge.", "BRIDGE.").replace("/ws", ":443/ws"), [FALLBACK, MAIN]],
  ["an unknown host", "wss://elsewhere.test/ws", [MAIN, FALLBACK]],
  ["no encryption", FALLBACK.replace("wss:", "ws:"), [MAIN, FALLBACK]],
  ["another port", FALLBACK.replace("/ws", ":444/ws"), [MAIN, FALLBACK]],
  ["a query", `${FALLBACK}?to=elsewhere`, [MAIN, FALLBACK]],
  ["user information", FALLBACK.replace("wss://", "wss://me@"), [MAIN, FALLBACK]],
  ["no string", null, [MAIN, FALLBACK]],
])("a suggested address is tried first only if the terminal knows the address: %s", (_case, suggestion, expected) => {
  expect(kandidatenFuer(suggestion)).toEqual(expected);
});

test("the first reachable address is used, and remembered for ten minutes", async () => {
  let reachable = [FALLBACK];
  const wahl = createBridgeServerWahl(async (url) => reachable.includes(url));
  const found = { url: FALLBACK, ausweich: true, geprueft: [MAIN, FALLBACK], quelle: "probe" };
  expect(await wahl.waehleBridgeServerUrl()).toEqual(found);

  reachable = [MAIN, FALLBACK];
  vi.advanceTimersByTime(MERK_MS - 1);
  expect(await wahl.waehleBridgeServerUrl()).toEqual({ ...found, geprueft: [], quelle: "merker" });
  vi.advanceTimersByTime(1);
  expect((await wahl.waehleBridgeServerUrl()).url).toBe(MAIN);
  expect(await wahl.waehleBridgeServerUrl(FALLBACK)).toMatchObject({ url: MAIN, quelle: "merker" });
  wahl.vergissBridgeServerWahl();
  expect(await wahl.waehleBridgeServerUrl(FALLBACK)).toMatchObject({ url: FALLBACK, ausweich: false });
});

test("if no address can be reached, the first one is used, and all are tried again next time", async () => {
  const probed: string[] = [];
  const wahl = createBridgeServerWahl(async (url) => {
    probed.push(url);
    throw new Error("offline");
  });
  const choice = { url: FALLBACK, ausweich: false, geprueft: [FALLBACK, MAIN], quelle: "notbehelf" };
  expect(await wahl.waehleBridgeServerUrl(FALLBACK)).toEqual(choice);
  await wahl.waehleBridgeServerUrl(FALLBACK);
  expect(probed).toHaveLength(4);
});

test.each([
  ["refuses a question without a key", [426, 426], true],
  ["answers at one address", [0, 401], true],
  ["is away behind a gateway that answers", [502, 503], false],
  ["can't be reached", [0, 0], false],
])("the service counts as available only if the service itself answers: it %s", async (_case, answers, expected) => {
  expect(await isBridgeServerUp(async (url) => answers[BRIDGE_SERVER_URLS.indexOf(url)] ?? 0)).toBe(expected);
});
