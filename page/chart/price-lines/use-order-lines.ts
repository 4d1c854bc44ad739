import { useActiveBroker } from "../../state/accounts/broker-store";
import { SettingsStore } from "../../state/settings-store";
import { toPriceStep } from "../../trading/metatrader/maths/symbol-records";
import { OrderDraftStore, orderDraftOf, showsDraftLines } from "../../trading/metatrader/ticket/order-draft-store";
import { TradeLinesStore, tradeLinesOf } from "../../trading/metatrader/ticket/trade-lines-store";
import type { PriceLine } from "../contract";
import { parsePositivePrice } from "../price-texts";
import type { PriceLineChart, PriceLineSource } from "./line-source-types";

const useRiskMode = () => SettingsStore((state) => state.tradeMode) === "risk";

/** The stop-loss and take-profit that the order ticket proposes. */
export function useDraftLines({ symbol, digits }: PriceLineChart): PriceLineSource {
  const draft = OrderDraftStore((state) => orderDraftOf(state, symbol));
  const activePlatform = useActiveBroker()?.platform;
  if (!showsDraftLines({ riskMode: useRiskMode(), activePlatform })) return { lines: {} };
  const { setSl, setTp } = OrderDraftStore.getState();
  const lineOf = (kind: "sl" | "tp", set: typeof setSl): PriceLine[] => {
    const price = parsePositivePrice(draft[kind]);
    const onDrag = (to: number) => set(symbol, toPriceStep(to, { digits, priceStep: draft.priceStep }).toFixed(digits));
    return price === null ? [] : [{ id: `draft-${kind}`, price, kind, source: "draft", draggable: true, onDrag }];
  };
  return { lines: { draft: [...lineOf("sl", setSl), ...lineOf("tp", setTp)] } };
}

/** The guide lines of a risk-sized order. */
export function useRiskLines({ symbol, digits }: PriceLineChart): PriceLineSource {
  const { shown, longSl, shortSl, tp, direction } = TradeLinesStore((state) => tradeLinesOf(state, symbol));
  const priceStep = OrderDraftStore((state) => orderDraftOf(state, symbol).priceStep);
  if (!useRiskMode() || !shown) return { lines: {} };
  const { setLongSl, setShortSl } = TradeLinesStore.getState();
  const risk: PriceLine[] = [];
  const stop = (side: "long" | "short", price: number | null, set: typeof setLongSl) => {
    if (price === null) return;
    risk.push({
      id: `risk-${side}-sl`,
      price,
      kind: "sl",
      source: "risk",
      draggable: true,
      label: side === "long" ? "Long-SL" : "Short-SL",
      dim: direction !== side,
      onDrag: (to) => set(symbol, toPriceStep(to, { digits, priceStep })),
    });
  };
  stop("long", longSl, setLongSl);
  stop("short", shortSl, setShortSl);
  if (tp !== null) risk.push({ id: "risk-tp", price: tp, kind: "tp", source: "risk", draggable: false, label: "TP" });
  return { lines: { risk } };
}
