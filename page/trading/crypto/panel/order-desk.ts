import type { CryptoPositionsReply } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { tellFault } from "../../commands/tell-outcome";
import type { PairPrices, PairPricesStore } from "../positions/pair-prices";
import type { PositionsFeedState } from "../positions/positions-feed";
import type { RiskGates } from "../risk/use-risk-gates";
import type { CryptoTicket } from "./crypto-ticket";

/**
 * The data that the panel shows and uses for orders. Prices have their own store, so that a new price doesn't render
 * the whole panel.
 */
export interface CryptoSource extends Omit<CryptoTicket, "mid"> {
  panelId: string;
  exchange: string;
  /** The exchange's name as the user sees it. */
  exchangeName: string;
  prices: PairPricesStore;
  /** Null while the positions aren't known. */
  positions: CryptoPositionsReply | null;
  positionsState: PositionsFeedState;
}

export type PricedTicket = CryptoTicket & Omit<CryptoSource, "prices"> & PairPrices;

export const ticketOf = ({ prices, ...own }: CryptoSource): PricedTicket => ({ ...own, ...prices.getState() });

/** Returns the current ticket. The component renders at each new price, so use this only in small components. */
export function useTicket(source: CryptoSource): PricedTicket {
  source.prices();
  return ticketOf(source);
}

/** What the actions of an order panel need from the panel. */
export interface OrderDesk {
  /** Null while the pair's rules are being loaded, or if the exchange doesn't have the symbol. */
  source: CryptoSource | null;
  gates: RiskGates;
  /** Loads the rules and the account data again. */
  reload(): void;
}

/** Returns the panel's current data. Call this again after a question or request, because the data may have changed. */
export type DeskNow = () => OrderDesk;

export const tellError = (panelId: string, errorKey: string): void =>
  tellFault(panelId, t(`cryptoTrade.err.${errorKey}`));
