import { isRecord } from "../../../../src/page-api/is-record";
import type { CryptoSymbolRule } from "../../../state/server/crypto-types";
import { createPersistedStore, repairEntries } from "../../../state/storage/create-store";
import { keyOf } from "./known";

/** What sizes and prices are cut by. It hardly ever changes; whether the pair can be opened now is no part of it. */
export type SizeRule = Pick<
  CryptoSymbolRule,
  "pricePrecision" | "quantityPrecision" | "minTradeAmount" | "minTradeUsdt" | "sizeStep"
>;

const MOST = 200;

/** Of futures, as they were read last: who wants out of a half doesn't wait until they can be read again. */
const KeptRulesStore = createPersistedStore<{ rules: Readonly<Record<string, SizeRule>> }>(
  {
    key: "brantel-pair-rules-v1",
    merge: (stored) => ({ rules: repairEntries(stored, "rules", (rule) => (isRule(rule) ? rule : undefined)) }),
  },
  () => ({ rules: {} }),
);

export const keptRule = (exchange: string, pair: string): SizeRule | null => {
  const { rules } = KeptRulesStore.getState();
  const key = placeOf(exchange, pair);
  return Object.hasOwn(rules, key) ? (rules[key] ?? null) : null;
};

export function keepRule(exchange: string, pair: string, rule: SizeRule): void {
  const { pricePrecision, quantityPrecision, minTradeAmount, minTradeUsdt, sizeStep = null } = rule;
  const kept = { pricePrecision, quantityPrecision, minTradeAmount, minTradeUsdt, sizeStep };
  if (JSON.stringify(kept) === JSON.stringify(keptRule(exchange, pair))) return;
  const key = placeOf(exchange, pair);
  const others = Object.entries(KeptRulesStore.getState().rules).filter(([other]) => other !== key);
  KeptRulesStore.setState({ rules: Object.fromEntries([...others.slice(1 - MOST), [key, kept]]) });
}

const placeOf = (exchange: string, symbol: string) => keyOf({ exchange, market: "futures", symbol });

const isRule = (rule: unknown): rule is SizeRule =>
  isRecord(rule) && Number.isInteger(rule.pricePrecision) && Number.isInteger(rule.quantityPrecision);
