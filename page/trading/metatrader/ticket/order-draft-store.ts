import { shallow } from "zustand/shallow";
import { createStore } from "../../../state/storage/create-store";

/** The stop-loss and take-profit of a classic order, as typed or dragged on the chart, and what the chart must know of it. */
export interface OrderDraft {
  /** Price texts, empty for none. */
  sl: string;
  tp: string;
  /** 0 for none. */
  volume: number;
  /** What these lots win or lose when the price moves by 1.0; 0 while that is unknown. */
  moveMoney: number;
  /** Of the account that the order is for; 0 while it is unknown. */
  priceStep: number;
}

interface OrderDraftState {
  /** By symbol, as the panels show it. */
  drafts: Readonly<Record<string, OrderDraft>>;
  setSl(symbol: string, sl: string): void;
  setTp(symbol: string, tp: string): void;
  setVolume(symbol: string, volume: number, moveMoney?: number): void;
  setPriceStep(symbol: string, priceStep: number): void;
}

export const ORDER_DRAFT_DEFAULT: OrderDraft = Object.freeze({ sl: "", tp: "", volume: 0, moveMoney: 0, priceStep: 0 });

export const OrderDraftStore = createStore<OrderDraftState>((set) => {
  const change = (symbol: string, patch: Partial<OrderDraft>) =>
    set((state) => {
      const draft = orderDraftOf(state, symbol);
      const next = { ...draft, ...patch };
      return shallow(draft, next) ? state : { drafts: { ...state.drafts, [symbol]: next } };
    });
  return {
    drafts: {},
    setSl: (symbol, sl) => change(symbol, { sl }),
    setTp: (symbol, tp) => change(symbol, { tp }),
    setVolume: (symbol, volume, moveMoney = 0) => change(symbol, { volume, moveMoney }),
    setPriceStep: (symbol, priceStep) => change(symbol, { priceStep }),
  };
});

export const orderDraftOf = ({ drafts }: Pick<OrderDraftState, "drafts">, symbol: string): OrderDraft =>
  (Object.hasOwn(drafts, symbol) && drafts[symbol]) || ORDER_DRAFT_DEFAULT;

/** Whether the chart draws the levels of this store; in risk mode it draws the guide lines instead. */
export const showsDraftLines = (how: { riskMode: boolean; activePlatform: string | null | undefined }): boolean =>
  !how.riskMode && how.activePlatform !== "crypto";
