import { isRecord } from "../../../../src/page-api/is-record";
import type { CryptoSymbolRule } from "../../../state/server/crypto-types";
import { createPersistedStore, repairEntries } from "../../../state/storage/create-store";
import { keyOf, type PairPlace } from "./known";

type Market = PairPlace["market"];

const MOST = 200;

/**
 * The last known rules of each pair. They are stored because they hardly ever change, and because the user must be able
 * to close a position even if the rules can't be loaded.
 */
const KeptRulesStore = createPersistedStore<{ rules: Readonly<Record<string, CryptoSymbolRule>> }>(
  {
    key: "brantel-pair-rules-v1",
    merge: (stored) => ({ rules: repairEntries(stored, "rules", readRule) }),
  },
  () => ({ rules: {} }),
);

/**
 * Returns the rules that an order for the pair must follow. If this page hasn't loaded them, returns the stored rules,
 * which don't say whether the exchange accepts orders now. Null if the rules were never loaded.
 */
export function ruleOf(exchange: string, pair: string, market: Market): CryptoSymbolRule | null {
  const { rules } = KeptRulesStore.getState();
  const key = keyOf({ exchange, market, symbol: pair });
  return Object.hasOwn(rules, key) ? (rules[key] ?? null) : null;
}

/** Like `ruleOf`, for components. When the rules change, the component is rendered again. */
export const useRuleOf = (...of: Parameters<typeof ruleOf>) => KeptRulesStore(() => ruleOf(...of));

/** Returns the pair's coin as the exchange account lists it. Some exchanges list BTC as XBT, but name the pair BTCUSDT. */
export const listedCoinOf = (exchange: string, pair: string): string =>
  ruleOf(exchange, pair, "spot")?.baseCoin || pair.replace(/USDT$/, "");

export function keepRule(exchange: string, pair: string, market: Market, rule: CryptoSymbolRule): void {
  if (JSON.stringify(rule) === JSON.stringify(ruleOf(exchange, pair, market))) return;
  const key = keyOf({ exchange, market, symbol: pair });
  const others = Object.entries(KeptRulesStore.getState().rules).filter(([other]) => other !== key);
  KeptRulesStore.setState({ rules: Object.fromEntries([...others.slice(1 - MOST), [key, rule]]) });
}

/** Stores that the pair can't be traded. Call when the exchange has said that it doesn't list the pair. */
export function keepUnlisted(exchange: string, pair: string, market: Market): void {
  const rule = ruleOf(exchange, pair, market);
  if (rule) keepRule(exchange, pair, market, { ...rule, online: false });
}

// Declare these as functions, because the store calls them while this file is still being loaded.

/** Returns the stored rules without `online`, because trading may have been suspended or resumed since then. */
function readRule(stored: unknown): CryptoSymbolRule | undefined {
  if (!isRule(stored)) return undefined;
  const { online: _, ...rule } = stored;
  return rule;
}

export function isRule(rule: unknown): rule is CryptoSymbolRule {
  return isRecord(rule) && Number.isInteger(rule.pricePrecision) && Number.isInteger(rule.quantityPrecision);
}
