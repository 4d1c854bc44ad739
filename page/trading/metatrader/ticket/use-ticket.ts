import { useEffect, useMemo } from "react";
import { BrokerStore } from "../../../state/accounts/broker-store";
import { SymbolListsStore } from "../../../state/accounts/symbols/symbol-lists";
import { findSymbolRecord, symbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { startPoll } from "../../../state/poll";
import { isMarketClosed, useIsMarketClosed } from "../../../state/price-freshness/market-rests";
import { fetchMargin } from "../../../state/prices/tick-and-margin";
import { SettingsStore } from "../../../state/settings-store";
import { listedNames } from "../../../state/trade-route/tradability";
import type { BrokerSymbol, Connection } from "../../../state/types";
import { useReports } from "../../../state/use-answer";
import { demoQuote } from "../maths/sample-bars";
import { followPriceMove } from "./follow-price-move";
import { createOrderPrices, followOrderPrices, type OrderPricesStore } from "./order-prices";
import type { Ticket } from "./order-ticket";
import { type TicketPlace, ticketFormOf, useTicketForm } from "./ticket-forms";

/** Identifies a ticket and its source of prices. The values that the user has set are in the ticket's form. */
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
    isMarketClosed: connection !== null && isMarketClosed(connection.id, symbol),
  };
}

/** Returns the current ticket. Use only in small components, because they render again whenever the price changes. */
export function useTicket(source: TicketSource): Ticket {
  source.prices();
  useIsMarketClosed(source.connection?.id ?? null, source.symbol);
  useTicketForm(source);
  return ticketOf(source);
}

/** Returns a new store as soon as the account or symbol changes, so that no order is calculated from an old price. */
export function useOrderPrices(connectionId: string | null, symbol: string, panelId: string): OrderPricesStore {
  const key = JSON.stringify([connectionId, symbol, panelId]);
  const prices = useMemo(() => createOrderPrices(connectionId === null ? demoQuote(symbol) : null), [key]);
  useEffect(
    () => (connectionId === null ? undefined : followOrderPrices(prices, { connectionId, symbol, panelId })),
    [prices, connectionId, symbol, panelId],
  );
  return prices;
}

/** Read the margins regularly: brokers change them for weekends and news, and a ticket can stay open for weeks. */
const MARGINS_EVERY_MS = 60_000;

/**
 * Reads the margin for one lot in each direction while `wanted` is true. Only an order whose lots are calculated from
 * the risk needs it, because the free margin limits these lots.
 */
export function useMargins(prices: OrderPricesStore, connectionId: string | null, symbol: string, wanted: boolean) {
  useEffect(() => {
    if (!wanted || connectionId === null) return;
    const marginOf = (action: "buy" | "sell") => fetchMargin(connectionId, symbol, { volume: 1, action });
    const poll = startPoll({
      everyMs: MARGINS_EVERY_MS,
      worksOffline: true,
      ask: () => Promise.all([marginOf("buy"), marginOf("sell")]),
      // If a request fails, keep the last margin, so that the free margin still limits the lots.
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

/** Returns the symbol's record from this account's symbol list. Null if it isn't in the list, or not loaded yet. */
export function useSymbolRecord(connectionId: string | null, symbol: string): BrokerSymbol | null {
  // Render again when the symbol list of any account has changed: this account's own list may arrive late. And if that
  // list lacks a symbol's trading rules, the terminal estimates them from the lists of other accounts.
  const lists = SymbolListsStore((state) => state.lists);
  const find = (tell: (found: typeof NO_RECORD) => void) => {
    if (connectionId === null) return undefined;
    void findSymbolRecord(connectionId, symbol).then((found) => found.art === "ok" && tell(found));
  };
  return useReports(JSON.stringify([connectionId, symbol]), NO_RECORD, find, lists).record;
}

const NO_RECORD: { record: BrokerSymbol | null } = { record: null };
