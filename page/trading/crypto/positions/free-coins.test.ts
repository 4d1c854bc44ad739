import { expect, test } from "vitest";
import { freeOf, noteTaken } from "./free-coins";

test("coins that were closed just now can't be closed again, even if the exchange's list shows only some closes", () => {
  const listed = (available: number) => ({ symbol: "BTCUSDT", holdSide: "long", cTime: "1", available }) as const;
  const freeIf = (available: number) => freeOf("okx", listed(available));
  noteTaken("okx", listed(0.08), 0.04);
  expect([freeIf(0.08), freeIf(0.04)]).toEqual([0.04, 0.04]);
  noteTaken("okx", listed(0.08), 0.02);
  expect([freeIf(0.08), freeIf(0.04), freeIf(0.02)]).toEqual([0.02, 0.02, 0.02]);
  // If the list contains a new amount, the user has bought coins after the closes, so all listed coins can be closed.
  expect([freeIf(0.09), freeIf(0.05), freeIf(0.03)]).toEqual([0.09, 0.05, 0.03]);
  // The third close was sent when the list showed only the first one.
  noteTaken("okx", listed(0.04), 0.01);
  expect([freeIf(0.04), freeIf(0.02), freeIf(0.01)]).toEqual([0.01, 0.01, 0.01]);
});
