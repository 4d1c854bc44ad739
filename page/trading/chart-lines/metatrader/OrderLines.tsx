import type { ChartOverlayProps } from "../../../chart/contract";
import type { PriceLine } from "../../../chart/price-line";
import { parsePositivePrice } from "../../../chart/price-texts";
import { useShownLines } from "../../../chart/use-shown-lines";
import { toPriceStep } from "../../../state/accounts/symbols/symbol-records";
import { SettingsStore } from "../../../state/settings-store";
import { typedPrice } from "../../../ui/decimal";
import { dropFault } from "../../commands/tell-outcome";
import { sizeByRisk } from "../../metatrader/maths/risk-lot";
import { changeTicketForm, type TicketForm, useTicketForm } from "../../metatrader/ticket/ticket-forms";
import { useTicketOnCharts } from "../../metatrader/ticket/ticket-on-charts";
import { typedLots } from "../../metatrader/ticket/typed-lots";
import { type TicketSource, ticketOf } from "../../metatrader/ticket/use-ticket";

/**
 * Draws the order ticket's stop and target on the chart. If the ticket calculates the lots from the risk, there are two
 * stop lines: one for a buy order, and one for a sell order.
 */
export function OrderLines(chart: ChartOverlayProps) {
  const source = useTicketOnCharts(chart.symbol);
  return source && <TicketLines key={source.panelId} chart={chart} source={source} />;
}

function TicketLines({ chart, source }: { chart: ChartOverlayProps; source: TicketSource }): null {
  const isByRisk = SettingsStore((state) => state.tradeMode) === "risk";
  const form = useTicketForm(source);
  // Calculate the results inside `prices`, so that this component renders only when they change, not on every tick.
  const target = source.prices(() =>
    isByRisk && form.linesShown ? sizeByRisk(form.direction, ticketOf(source)).tpPrice : null,
  );
  const moveMoney = source.prices(
    ({ moveValue }) => (typedLots(form, ticketOf(source).terms) ?? 0) * (moveValue?.perLot ?? 0),
  );
  const moved = (patch: (price: number) => Partial<TicketForm>) => (to: number) => {
    const { priceStep } = ticketOf(source).terms;
    dropFault(source.panelId);
    changeTicketForm(source, patch(toPriceStep(to, { digits: chart.digits, priceStep })));
  };

  const draftLine = (kind: "sl" | "tp"): PriceLine[] => {
    const price = parsePositivePrice(form[kind]);
    const onDrag = moved((to) => ({ [kind]: typedPrice(to, chart.digits) }));
    return price === null
      ? []
      : [{ id: `draft-${kind}`, price, kind, source: "draft", draggable: true, moveMoney, onDrag }];
  };
  const guideLine = (side: "long" | "short"): PriceLine[] => {
    const stop = `${side}Sl` as const;
    const price = form[stop];
    const label = side === "long" ? "Long-SL" : "Short-SL";
    const dim = form.direction !== side;
    const onDrag = moved((to) => ({ [stop]: to }));
    return price === null
      ? []
      : [{ id: `risk-${side}-sl`, price, kind: "sl", source: "risk", draggable: true, label, dim, onDrag }];
  };
  const targetLine: PriceLine[] =
    target === null
      ? []
      : [{ id: "risk-tp", price: target, kind: "tp", source: "risk", draggable: false, label: "TP" }];
  const lines = isByRisk
    ? { risk: form.linesShown ? [...guideLine("long"), ...guideLine("short"), ...targetLine] : [] }
    : { draft: [...draftLine("sl"), ...draftLine("tp")] };
  useShownLines(chart.exchangeRecord, "ticket", { lines });
  return null;
}
