import { beforeEach, expect, test } from "vitest";
import { logProtokoll, PROTOKOLL_MAX_ENTRIES, ProtokollStore } from "./protocol-store";

const { leeren, alsText, schreib } = ProtokollStore.getState();

beforeEach(() => leeren());

test("the log keeps the newest 500 entries, and continues to number them after it was cleared", () => {
  for (let count = 0; count <= PROTOKOLL_MAX_ENTRIES; count += 1) logProtokoll("klick", "here", `${count}`);
  const { eintraege } = ProtokollStore.getState();
  expect([eintraege.length, eintraege[0]?.text, eintraege.at(-1)?.text]).toEqual([500, "500", "1"]);
  const last = eintraege[0]?.nr ?? 0;
  leeren("fehler");
  expect(ProtokollStore.getState().eintraege).toEqual(eintraege);
  leeren("klick");
  logProtokoll("klick", "here", "next");
  expect(ProtokollStore.getState().eintraege[0]?.nr).toBe(last + 1);
});

test("the log as text begins with the oldest entry, and has columns, which a long name moves to the right", () => {
  const zeitMs = Date.UTC(2026, 1, 3, 4, 5, 6);
  schreib({ art: "order", wo: "bitget BTCUSDT long", text: "gesetzt", zahlen: { preis: 64000, rest: "0.5" }, zeitMs });
  schreib({ art: "fuellung", wo: "x".repeat(26), text: "gefuellt", zeitMs });
  expect(alsText().split("\n")).toEqual([
    "2026-02-03 04:05:06  order    bitget BTCUSDT long      gesetzt  preis=64000 rest=0.5",
    `2026-02-03 04:05:06  fuellung ${"x".repeat(26)} gefuellt`,
  ]);
});
