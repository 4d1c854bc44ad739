import { expect, test } from "vitest";
import { installHost } from "../test-host";
import { fetchTick } from "./tick-and-margin";

test("a tick with a price of 0 counts as missing", async () => {
  installHost({ bridge: { tick: async () => ({ ok: true, result: { bid: 0, ask: 1 } }) } });
  expect(await fetchTick("c", "EURUSD")).toBeNull();
});
