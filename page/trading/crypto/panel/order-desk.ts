import type { CryptoPositionsReply } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { tellFault } from "../../commands/tell-outcome";
import type { PairPrices, PairPricesStore } from "../positions/pair-prices";
import type { PositionsFeedState } from "../positions/positions-feed";
import type { RiskGates } from "../risk/use-risk-gates";
import type { CryptoTicket } from "./crypto-ticket";

/** What the panel shows and sends from. The price is read from its store, so that no tick renders the whole panel. */
export interface CryptoSource extends Omit<CryptoTicket, "mid"> {
  panelId: string;
  exchange: string;
  /** For the user. */
  exchangeName: string;
  prices: PairPricesStore;
  /** Null while they aren't known. */
  positions: CryptoPositionsReply | null;
  positionsState: PositionsFeedState;
}

export type PricedTicket = CryptoTicket & Omit<CryptoSource, "prices"> & PairPrices;

export const ticketOf = ({ prices, ...own }: CryptoSource): PricedTicket => ({ ...own, ...prices.getState() });

/** The ticket of this moment. Renders with every price: only for small views. */
export function useTicket(source: CryptoSource): PricedTicket {
  source.prices();
  return ticketOf(source);
}

/** What the commands of a panel need of it. */
export interface OrderDesk {
  /** Null while the pair's rules aren't known. */
  source: CryptoSource | null;
  gates: RiskGates;
  /** Reads rules and account anew. */
  reload(): void;
}

/** As the panel is now, and not as it was before a question or a request. */
export type DeskNow = () => OrderDesk;

export const tellError = (panelId: string, errorKey: string): void =>
  tellFault(panelId, t(`cryptoTrade.err.${errorKey}`));
