import { expect, test } from "vitest";
import { withPushedPositions } from "../../state/accounts/mt-positions";
import type { CryptoPositionsReply } from "../../state/server/crypto-types";
import { dealMark, readDeal, sumDealProfitSince } from "../history/deals";
import { ALL_ACCOUNTS, settleChoice } from "./account-choice";
import { commonCurrency, hasMixedCurrencies } from "./account-total";
import { summarizeCryptoAccount } from "./crypto-account";

test("accounts have a common currency only if no account has another one", () => {
  const inDollars = [{ currency: "USD" }, { currency: null }];
  expect([hasMixedCurrencies(inDollars), commonCurrency(inDollars)]).toEqual([false, "USD"]);
  const mixed = [...inDollars, { currency: "EUR" }];
  expect([hasMixedCurrencies(mixed), commonCurrency(mixed)]).toEqual([true, null]);
});

test("today's profit includes all costs, but no deposits", () => {
  const deal = { time: 100, type: 1, entry: 1, profit: 20, commission: -1, swap: -0.5, fee: -0.25 };
  const deals = [
    deal,
    { ...deal, type: 0, entry: 0, profit: 99, swap: 0 },
    { ...deal, type: 2, profit: 5000 },
    { ...deal, time: 99 },
  ].map(readDeal);
  expect(sumDealProfitSince(deals, 100)).toBe(17);
});

test("a deal that doesn't change the balance is detected by the change of the open lots", () => {
  const markOf = (...volumes: number[]) => {
    const held = volumes.map((volume) => ({ volume }));
    return dealMark({ summaries: new Map(), positions: withPushedPositions(new Map(), "A", held, 0, null) }, "A");
  };
  expect(new Set([markOf(), markOf(0.3), markOf(0.5), markOf(0.3, 0.2)]).size).toBe(4);
  expect(markOf(0.3)).toBe(markOf(0.3));
});

test("a chosen account that disappears stays chosen for ten seconds, then all accounts are chosen", () => {
  const chosen = { id: "A", vanishedAt: null };
  const missed = settleChoice(chosen, ["B"], false, 1000);
  expect(missed).toEqual({ id: "A", vanishedAt: 1000 });
  expect(settleChoice(missed, ["B"], false, 10_999)).toBe(missed);
  expect(settleChoice(missed, ["A", "B"], false, 10_999)).toEqual(chosen);
  expect(settleChoice(missed, ["B"], false, 11_000)).toEqual(ALL_ACCOUNTS);
  expect(settleChoice(missed, ["B"], true, 11_000).id).toBe("B");
});

test("an exchange account is worth the sum of its parts, or of its coins and positions if the parts are unknown", () => {
  const reply = {
    ok: true,
    spot: { assets: [{ coin: "BTC", available: 1, valueUsdt: 100 }] },
    futures: {
      positions: [
        { marginSize: 50, unrealizedPL: -7.5 },
        { marginSize: 25, unrealizedPL: 0 },
      ],
    },
  } as CryptoPositionsReply;
  const buckets = [
    { type: "spot", usdtValue: 100 },
    { type: "futures", usdtValue: 1100 },
  ];
  const balances = { ok: true, buckets, totalUsdt: 1200, totalComplete: true };
  const known = { margin: 75, profit: -7.5, currency: "USDT" };
  expect(summarizeCryptoAccount("c", "c", reply, balances)).toMatchObject({
    ...known,
    balance: 1200,
    equity: 1200,
    freeMargin: 1025,
  });
  expect(summarizeCryptoAccount("c", "c", reply, null)).toMatchObject({
    ...known,
    balance: 175,
    equity: 167.5,
    freeMargin: null,
    buckets: { rows: [], missing: ["weitere Konten"] },
  });
  const unpriced = { coin: "NEW", available: 5 };
  const assets = [...(reply.spot?.assets ?? []), unpriced] as NonNullable<CryptoPositionsReply["spot"]>["assets"];
  expect(summarizeCryptoAccount("c", "c", { ...reply, spot: { assets } }, null)).toMatchObject({
    balance: 175,
    buckets: { missing: ["weitere Konten", "NEW"] },
  });
  // Without any data, the balance is unknown and not 0.
  expect(summarizeCryptoAccount("c", "c", { ok: true }, null)).toMatchObject({ balance: null, equity: null });
  // The profit is unknown if the list of positions is missing, or if the profit of one position is missing.
  expect(summarizeCryptoAccount("c", "c", { ok: true }, balances)).toMatchObject({ profit: null, margin: null });
  const odd = { ok: true, futures: { positions: [{ marginSize: 50, unrealizedPL: -7.5 }, { marginSize: 25 }] } };
  expect(summarizeCryptoAccount("c", "c", odd as CryptoPositionsReply, balances)).toMatchObject({ profit: null });
});
