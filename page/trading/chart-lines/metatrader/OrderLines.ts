import type { ChartOverlayProps } from "../../../chart/contract";
import type { PriceLine } from "../../../chart/price-line";
import { parsePositivePrice } from "../../../chart/price-texts";
import { useShownLines } from "../../../chart/use-shown-lines";
import { useActiveBroker } from "../../../state/accounts/broker-store";
import { SettingsStore } from "../../../state/settings-store";
import { toPriceStep } from "../../metatrader/maths/symbol-records";
import { OrderDraftStore, orderDraftOf, showsDraftLines } from "../../metatrader/ticket/order-draft-store";
import { TradeLinesStore, tradeLinesOf } from "../../metatrader/ticket/trade-lines-store";

/** What the order ticket has on the chart. */
export function OrderLines(chart: ChartOverlayProps): null {
  const lines = { draft: useDraftLines(chart), risk: useRiskLines(chart) };
  useShownLines(chart.exchangeRecord, "ticket", { lines });
  return null;
}

const useRiskMode = () => SettingsStore((state) => state.tradeMode) === "risk";

/** The stop-loss and take-profit that the order ticket proposes. */
function useDraftLines({ symbol, digits }: ChartOverlayProps): PriceLine[] {
  const draft = OrderDraftStore((state) => orderDraftOf(state, symbol));
  const activePlatform = useActiveBroker()?.platform;
  if (!showsDraftLines({ riskMode: useRiskMode(), activePlatform })) return [];
  const { setSl, setTp } = OrderDraftStore.getState();
  const lineOf = (kind: "sl" | "tp", set: typeof setSl): PriceLine[] => {
    const price = parsePositivePrice(draft[kind]);
    const onDrag = (to: number) => set(symbol, toPriceStep(to, { digits, priceStep: draft.priceStep }).toFixed(digits));
    return price === null
      ? []
      : [{ id: `draft-${kind}`, price, kind, source: "draft", draggable: true, moveMoney: draft.moveMoney, onDrag }];
  };
  return [...lineOf("sl", setSl), ...lineOf("tp", setTp)];
}

/** The guide lines of a risk-sized order. */
function useRiskLines({ symbol, digits }: ChartOverlayProps): PriceLine[] {
  const { shown, longSl, shortSl, tp, direction } = TradeLinesStore((state) => tradeLinesOf(state, symbol));
  const priceStep = OrderDraftStore((state) => orderDraftOf(state, symbol).priceStep);
  if (!useRiskMode() || !shown) return [];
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
  return risk;
}
