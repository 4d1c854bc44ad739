import { useEffect, useMemo } from "react";
import type { CryptoMarket } from "../accounts/symbols/crypto-catalogue";
import { createStore } from "../storage/create-store";
import { useLastUsed } from "../workspace/used-panels";
import { forgetWithPanel } from "./forget-panel";

export interface OpenTicket {
  panelId: string;
  symbol: string;
  /** The id of the connection that the ticket trades on; null if there is none. */
  account: string | null;
  /** Only set for an exchange. */
  market?: CryptoMarket;
}

type KnownTicket = OpenTicket & { isShown: boolean };

/**
 * The current order ticket of each open panel. If the panel is hidden, its ticket stays in the list, because charts
 * still show the prices of the order that the user is preparing.
 */
const TicketsStore = createStore<{ tickets: readonly KnownTicket[] }>(() => ({ tickets: [] }));
forgetWithPanel((panelId) =>
  TicketsStore.setState(({ tickets }) => ({ tickets: tickets.filter((one) => one.panelId !== panelId) })),
);

export function useOpenTicket({ panelId, symbol, account, market }: OpenTicket): void {
  useEffect(() => {
    const ticket = { panelId, symbol, account, isShown: true, ...(market && { market }) };
    const replace = (former: KnownTicket, next: KnownTicket) =>
      TicketsStore.setState(({ tickets }) => ({ tickets: tickets.map((one) => (one === former ? next : one)) }));
    const former = TicketsStore.getState().tickets.find((one) => one.panelId === panelId);
    if (former) replace(former, ticket);
    else TicketsStore.setState(({ tickets }) => ({ tickets: [...tickets, ticket] }));
    return () => replace(ticket, { ...ticket, isShown: false });
  }, [panelId, symbol, account, market]);
}

/** Returns the account of the panel's order ticket. Null if the ticket has no account, undefined without a ticket. */
export const accountInTicket = (panelId: string): string | null | undefined =>
  TicketsStore.getState().tickets.find((one) => one.panelId === panelId)?.account;

/**
 * Of the order tickets for which `isMeant` returns true, finds the one that was used last, and returns its panel's id.
 * Hidden tickets are ignored if any of these tickets is visible.
 */
export function useTicketInUse(isMeant: (ticket: OpenTicket) => boolean): string | null {
  const meant = TicketsStore((state) => state.tickets).filter(isMeant);
  const shown = meant.filter(({ isShown }) => isShown);
  return useLastUsed((shown.length > 0 ? shown : meant).map(({ panelId }) => panelId));
}

/** Returns the open order tickets of an account. The ticket that was used last comes first. */
export function useTicketsAt(account: string | null): readonly OpenTicket[] {
  const tickets = TicketsStore((state) => state.tickets);
  const there = useMemo(() => tickets.filter((one) => one.account === account), [tickets, account]);
  const last = useLastUsed(there.map(({ panelId }) => panelId));
  return useMemo(
    () => there.toSorted((a, b) => Number(b.panelId === last) - Number(a.panelId === last)),
    [there, last],
  );
}
