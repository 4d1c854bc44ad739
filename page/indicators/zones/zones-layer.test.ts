import { expect, test } from "vitest";
import { TextRoom } from "../../chart/texts/text-room";
import { type DrawnZone, writeLabels } from "./zones-layer";

const context = { measureText: (text: string) => ({ width: 6 * text.length }) };
const pane = { width: 600, context, series: { priceToCoordinate: (price: number) => price } } as unknown as Parameters<
  typeof writeLabels
>[1];
const colours = { text: "#fff", background: "#000" };
const pill = { left: 4, right: 160, top: 40, bottom: 60 };

test("the labels of two walls near a moving price keep their places, even if the other wall becomes the larger one", () => {
  const wall = (side: "bid" | "ask", price: number) =>
    ({
      side,
      price,
      kind: "book",
      isStrong: true,
      standMinutes: 9,
      labels: [`$100M ${side} at this price`],
    }) as unknown as DrawnZone;
  let last: ReturnType<typeof writeLabels> = [];
  const places = (zones: DrawnZone[]) => {
    const ground = { width: 600, height: 200, controls: [pill], hasCandle: () => false, hasNewestCandle: () => false };
    const room = new TextRoom(ground);
    last = writeLabels(room, pane, { zones, genaueLinie: false, colours }, last);
    return Object.fromEntries(last.map(({ side, box }) => [side, [box.left, box.top]]));
  };
  const first = places([wall("bid", 52), wall("ask", 49)]);
  expect(places([wall("ask", 47), wall("bid", 49)])).toEqual(first);
  expect(places([wall("bid", 53), wall("ask", 51)])).toEqual(first);
  // The nearest free place is beyond the other label. There, each amount would seem to belong to the other wall.
  last = [];
  expect(places([wall("bid", 49), wall("ask", 47)])).toEqual({ bid: [6, 21], ask: [6, 2] });
  // When there is room on its own line again, the label returns to the line.
  expect(places([wall("ask", 100)])).toEqual({ ask: [6, 91] });
});
