import { isRecord } from "../../../../src/page-api/is-record";
import type { CryptoSymbolRule } from "../../../state/server/crypto-types";
import { createPersistedStore, repairEntries } from "../../../state/storage/create-store";
import { keyOf, type PairPlace } from "./known";

type Market = PairPlace["market"];

const MOST = 200;

/** Of each pair, as they were read last. They hardly ever change: who wants out doesn't wait until they can be read again. */
const KeptRulesStore = createPersistedStore<{ rules: Readonly<Record<string, CryptoSymbolRule>> }>(
  {
    key: "brantel-pair-rules-v1",
    merge: (stored) => ({ rules: repairEntries(stored, "rules", readRule) }),
  },
  () => ({ rules: {} }),
);

/**
 * By which orders for the pair are made: as this page has read them, else as an earlier one has, which doesn't tell whether
 * the exchange takes any now. Null when they were never read; who closes all that he has needs none.
 */
export function ruleOf(exchange: string, pair: string, market: Market): CryptoSymbolRule | null {
  const { rules } = KeptRulesStore.getState();
  const key = keyOf({ exchange, market, symbol: pair });
  return Object.hasOwn(rules, key) ? (rules[key] ?? null) : null;
}

/** For views, which render anew with it. */
export const useRuleOf = (...of: Parameters<typeof ruleOf>) => KeptRulesStore(() => ruleOf(...of));

export function keepRule(exchange: string, pair: string, market: Market, rule: CryptoSymbolRule): void {
  if (JSON.stringify(rule) === JSON.stringify(ruleOf(exchange, pair, market))) return;
  const key = keyOf({ exchange, market, symbol: pair });
  const others = Object.entries(KeptRulesStore.getState().rules).filter(([other]) => other !== key);
  KeptRulesStore.setState({ rules: Object.fromEntries([...others.slice(1 - MOST), [key, rule]]) });
}

/** The exchange has said that it doesn't list the pair, or not any more. */
export function keepUnlisted(exchange: string, pair: string, market: Market): void {
  const rule = ruleOf(exchange, pair, market);
  if (rule) keepRule(exchange, pair, market, { ...rule, online: false });
}

// Functions, as the store reads what was stored while this file is still being loaded.

/** Whether the exchange takes orders for the pair held for the page that has read it. */
function readRule(stored: unknown): CryptoSymbolRule | undefined {
  if (!isRule(stored)) return undefined;
  const { online: _, ...rule } = stored;
  return rule;
}

export function isRule(rule: unknown): rule is CryptoSymbolRule {
  return isRecord(rule) && Number.isInteger(rule.pricePrecision) && Number.isInteger(rule.quantityPrecision);
}
