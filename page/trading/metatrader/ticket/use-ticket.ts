import { useEffect, useMemo } from "react";
import { BrokerStore } from "../../../state/accounts/broker-store";
import { SymbolListsStore } from "../../../state/accounts/symbols/symbol-lists";
import { findSymbolRecord, symbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { startPoll } from "../../../state/poll";
import { marketRests, useMarketRests } from "../../../state/price-freshness/market-rests";
import { fetchMargin } from "../../../state/prices/tick-and-margin";
import { SettingsStore } from "../../../state/settings-store";
import { listedNames } from "../../../state/trade-route/tradability";
import type { BrokerSymbol, Connection } from "../../../state/types";
import { useTold } from "../../../state/use-answer";
import { demoQuote } from "../maths/sample-bars";
import { followPriceMove } from "./follow-price-move";
import { createOrderPrices, followOrderPrices, type OrderPricesStore } from "./order-prices";
import type { Ticket } from "./order-ticket";
import { type TicketPlace, ticketFormOf, useTicketForm } from "./ticket-forms";

/** Whose ticket it is, and where its prices come from; what the user set is read from its form. */
export interface TicketSource extends TicketPlace {
  connection: Connection | null;
  record: BrokerSymbol | null;
}

export function ticketOf(source: TicketSource): Ticket {
  const { symbol, connection, record } = source;
  const { activeBroker, symbolsByConnection } = BrokerStore.getState();
  const listed = connection && listedNames(symbolsByConnection, connection.id)?.has(symbol.toUpperCase());
  return {
    symbol,
    mode: SettingsStore.getState().tradeMode,
    form: ticketFormOf(source),
    prices: source.prices.getState(),
    terms: symbolTerms(record, symbol, connection?.id ?? null),
    unlisted: activeBroker !== null && !listed,
    rests: connection !== null && marketRests(connection.id, symbol),
  };
}

/** The ticket of this moment. Renders with every shown price: only for small views. */
export function useTicket(source: TicketSource): Ticket {
  source.prices();
  useMarketRests(source.connection?.id ?? null, source.symbol);
  useTicketForm(source);
  return ticketOf(source);
}

/** Another account or symbol has a new record from its first render on: an old price can't get into its orders. */
export function useOrderPrices(connectionId: string | null, symbol: string, panelId: string): OrderPricesStore {
  const key = JSON.stringify([connectionId, symbol, panelId]);
  const prices = useMemo(() => createOrderPrices(connectionId === null ? demoQuote(symbol) : null), [key]);
  useEffect(
    () => (connectionId === null ? undefined : followOrderPrices(prices, { connectionId, symbol, panelId })),
    [prices, connectionId, symbol, panelId],
  );
  return prices;
}

/** Brokers ask for more over the weekend and around news, and a ticket stays open for weeks. */
const MARGINS_EVERY_MS = 60_000;

/** Reads the margin of one lot each way while `wanted`; without it, lots are not limited by the free margin. */
export function useMargins(prices: OrderPricesStore, connectionId: string | null, symbol: string, wanted: boolean) {
  useEffect(() => {
    if (!wanted || connectionId === null) return;
    const marginOf = (action: "buy" | "sell") => fetchMargin(connectionId, symbol, { volume: 1, action });
    const poll = startPoll({
      everyMs: MARGINS_EVERY_MS,
      worksOffline: true,
      ask: () => Promise.all([marginOf("buy"), marginOf("sell")]),
      // One lost answer doesn't lift the limit.
      take: ([long, short]) =>
        prices.setState((last) => ({ marginLong: long ?? last.marginLong, marginShort: short ?? last.marginShort })),
    });
    return () => {
      poll.end();
      prices.setState({ marginLong: null, marginShort: null });
    };
  }, [prices, connectionId, symbol, wanted]);
}

export function useMoveValue(
  prices: OrderPricesStore,
  connectionId: string | null,
  symbol: string,
  record: BrokerSymbol | null,
): void {
  useEffect(
    () => (connectionId === null ? undefined : followPriceMove(prices, { connectionId, symbol, record })),
    [prices, connectionId, symbol, record],
  );
}

/** The symbol as the order's own account describes it; null until that is known. */
export function useSymbolRecord(connectionId: string | null, symbol: string): BrokerSymbol | null {
  // The account's list may come after the panel, and those of others may add to it.
  const lists = SymbolListsStore((state) => state.lists);
  const find = (tell: (found: typeof NO_RECORD) => void) => {
    if (connectionId === null) return undefined;
    void findSymbolRecord(connectionId, symbol).then((found) => found.art === "ok" && tell(found));
  };
  return useTold(JSON.stringify([connectionId, symbol]), NO_RECORD, find, lists).record;
}

const NO_RECORD: { record: BrokerSymbol | null } = { record: null };
