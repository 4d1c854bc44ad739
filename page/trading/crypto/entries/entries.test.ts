import { renderHook } from "@testing-library/react";
import { act } from "react";
import { expect, test, vi } from "vitest";
import type { Einstieg } from "../../../state/server/crypto-types";
import { installHost, serverOf } from "../../../state/test-host";
import { entriesNow, trimEinstiegeToPosition } from "./entries";
import { type TrancheInput, tranchePnl } from "./tranche-figures";
import { useEinstiege } from "./use-einstiege";

const entry = (menge: number, gebuehr: number | null = 3): Einstieg => ({
  id: String(menge),
  zeitMs: 1,
  preis: 100,
  menge,
  gebuehr,
});
const ENTRIES = [0.5, 0.3, 0.2].map((size) => entry(size));

test("a closed amount is subtracted from the newest entries", () => {
  const [first, cut, ...others] = trimEinstiegeToPosition(ENTRIES, 0.6);
  expect([first, others]).toEqual([ENTRIES[0], []]);
  expect(cut).toMatchObject({ menge: expect.closeTo(0.1), gebuehr: expect.closeTo(1), angeschnitten: true });
  expect(trimEinstiegeToPosition(ENTRIES, 1 - 5e-10)).toBe(ENTRIES);
  expect([0, Number.NaN].map((size) => trimEinstiegeToPosition(ENTRIES, size))).toEqual([[], []]);
});

test.each([
  [1, 0.8, 0.4, 0.2],
  [1, 0.8, 0.1, 0.1],
  [0, 0.8, 0.4, 0],
])(
  "with a size of %s, entries of %s and an unexplained amount of %s, the new unexplained amount is %s",
  (size, known, unerklaert, left) => {
    const side = {
      seite: "long",
      einstiege: [entry(known)],
      positionsGroesse: 9,
      unerklaert,
      historieVollstaendig: true,
    } as const;
    const { seiten } = entriesNow({ seiten: [{ ...side, einstiege: [...side.einstiege] }] }, { long: size, short: 0 });
    expect(seiten[0]).toMatchObject({ unerklaert: expect.closeTo(left), positionsGroesse: size });
  },
);

test("when a position gets smaller, its entries are adjusted at once and requested again", async () => {
  vi.useFakeTimers();
  let size = 1;
  const asTexts = ENTRIES.map((one) => ({ ...one, menge: String(one.menge) }));
  const server = serverOf({
    "/api/crypto/trade/positions": () => ({
      ok: true,
      futures: { positions: [{ symbol: "BTCUSDT", holdSide: "long", size }] },
    }),
    "/api/crypto/trade/einstiege": () => ({
      seiten: [{ seite: "long", einstiege: asTexts, positionsGroesse: 1, unerklaert: 0, historieVollstaendig: true }],
    }),
  });
  installHost({ api: server });
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  const { result, unmount } = renderHook(() => useEinstiege("bitget", "BTCUSDT"));
  expect(result.current.art).toBe("laedt");
  await pass(0);
  const sizes = () =>
    result.current.art === "da" ? result.current.antwort.seiten[0]?.einstiege.map(({ menge }) => menge) : null;
  const asked = () => server.asked.filter((line) => line.includes("einstiege")).length;
  expect([sizes(), asked()]).toEqual([[0.5, 0.3, 0.2], 1]);
  size = 0.5;
  await pass(3000);
  expect([sizes(), asked()]).toEqual([[0.5], 2]);
  unmount();
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

test("a server that doesn't have the entries yet answers with a web page", async () => {
  const page = { status: 404, ok: false, data: null, text: "<!doctype html><title>404</title>" };
  installHost({ api: { fetch: async () => page } });
  const { result, unmount } = renderHook(() => useEinstiege("bitget", "BTCUSDT"));
  await vi.waitFor(() => expect(result.current.art).not.toBe("laedt"));
  expect(result.current.art).toBe("nicht_verfuegbar");
  unmount();
});

const LONG: TrancheInput = { seite: "long", kurs: 110, preis: 100, menge: 2, satz: 0.001 };

test("an entry's result includes both fees, and the entry fee is estimated if it isn't known", () => {
  expect(tranchePnl(LONG)).toEqual({
    brutto: 20,
    gebuehrEin: 0.2,
    gebuehrEinGeschaetzt: true,
    gebuehrAus: expect.closeTo(0.22),
    netto: expect.closeTo(19.58),
  });
  expect(tranchePnl({ ...LONG, gebuehrEin: -0.15 })).toMatchObject({ gebuehrEin: 0.15, gebuehrEinGeschaetzt: false });
  expect(tranchePnl({ ...LONG, satz: 0 })).toMatchObject({ netto: 20 });
});

test.each([{ satz: 0.02 }, { satz: -0.001 }, { satz: undefined }, { kurs: 0 }, { menge: 0 }])(
  "an entry has no result with %o",
  (change) => expect(tranchePnl({ ...LONG, ...change })).toBeNull(),
);
