import { roundToDigits } from "../../state/numbers";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { createStore } from "../../state/storage/create-store";
import { steadyNow } from "../../state/when";
import { t } from "../../texts";
import { dropQuestion } from "../commands/ask-first";
import { dropFault, tellFault } from "../commands/tell-outcome";
import { movedLine, moveOrder } from "../crypto/acts/move-order";
import { futuresOrder, takeAway } from "../crypto/acts/take-away";
import { type ChartOrderLine, type ChartPlanLine, type HoldSide, isPurchase } from "../crypto/orders/order-lines";
import { accountLeverage } from "../crypto/panel/crypto-ticket";
import { leverageFault } from "../crypto/panel/leverage-look";
import { dropOldPrices, isStillPrice, type PairPricesStore, priceOf } from "../crypto/positions/pair-prices";
import type { RiskGates } from "../crypto/risk/use-risk-gates";
import {
  type ChartTradeAction,
  type Execution,
  isAsked,
  isOfDraft,
  isOpeningAction,
  type OpeningAction,
  type PlannedAction,
  type SentAction,
} from "./actions";
import { type AmountTerms, type AmountUnit, parseChartAmount } from "./amount";
import { type ChartOrderDraft, draftPrice, positionKey } from "./drafts";
import { isFreshAccount } from "./margin";
import { type ChartMarket, followMarket, refreshMarket, UNKNOWN_MARKET } from "./market-reads";
import { checkOpening, type OpeningCheck } from "./opening-check";
import { type SendOptions, sendChartAction } from "./send-action";
import { tradableSize } from "./tradable-size";

export interface DeskState {
  market: ChartMarket;
  draft: ChartOrderDraft | null;
  /** The action that waits for the user's confirmation. */
  pending: ChartTradeAction | null;
  isBusy: boolean;
  /** True if the list of waiting orders contains a price that the user has typed, but not yet applied. */
  isTyping: boolean;
  /** How a stop from this chart is executed once its trigger price is reached. */
  ausfuehrung: Execution;
  /**
   * True after the user has confirmed a trade. The text to confirm names the market, so the user then knows that the
   * chart trades futures, not spot.
   */
  isFuturesKnown: boolean;
}

export interface DeskPlace {
  exchange: string;
  pair: string;
  /** The panel that shows the messages. */
  panelId: string;
}

/** What the desk needs from its component. Always contains the values of the last render. */
export interface DeskView {
  gates: RiskGates;
  unit: AmountUnit;
  /** The pair's open futures positions. Null while they are unknown. */
  positions(): readonly CryptoPosition[] | null;
  /** The prices of the pair itself. Don't use the chart's bars, which may be old, missing or from another source. */
  prices: PairPricesStore;
}

/** Trades one pair of one exchange from a chart. Each pair has its own desk, so no order is sent for another pair. */
export class ChartDesk {
  readonly state = createStore<DeskState>(() => ({
    market: UNKNOWN_MARKET,
    draft: null,
    pending: null,
    isBusy: false,
    isTyping: false,
    ausfuehrung: "market",
    isFuturesKnown: false,
  }));
  private _unitChanges = 0;
  /** The last account data that could be read. */
  private _account: ChartMarket["account"] = null;
  private _hasEnded = false;

  constructor(
    readonly place: DeskPlace,
    readonly view: () => DeskView,
  ) {}

  /** Follows the pair's rules, account and orders. Returns a function that ends this. */
  followMarket(): () => void {
    return followMarket(this.place.exchange, this.place.pair, (part) => {
      const market = { ...this.state.getState().market, ...part };
      this._noteLeverage(market);
      this.state.setState({ market });
      // The user can start a draft before the exchange's price steps for the pair are known. So round its price now, so
      // that the chart shows the price that is sent.
      this.changeDraft((draft) => {
        const preis = this.roundPrice(draft.preis);
        return preis === draft.preis ? draft : { ...draft, preis };
      });
    });
  }

  readonly setTyping = (isTyping: boolean): void => this.state.setState({ isTyping });

  refresh(): void {
    refreshMarket(this.place.exchange, this.place.pair);
  }

  /** Call when the chart shows this pair. Returns a function that must be called when the chart shows another pair. */
  open(): () => void {
    this._hasEnded = false;
    return () => {
      this._hasEnded = true;
      dropQuestion(this.place.panelId);
      dropFault(this.place.panelId);
    };
  }

  /**
   * Call when the unit or the leverage has changed. If an order to open a position still waits for the user's
   * confirmation, the order is dropped, because the same typed amount now means another size.
   */
  unitChanged(): void {
    this._unitChanges += 1;
    this.amountChanged();
    this.view().gates.drop();
  }

  /** Call when the user has typed another amount. Drops an order that waits for confirmation with the old amount. */
  amountChanged(): void {
    const { pending } = this.state.getState();
    if (pending && isOpeningAction(pending)) this.state.setState({ pending: null });
    dropQuestion(this.place.panelId);
  }

  /** Returns the current price, or 0 if the price is unknown. */
  price(): number {
    return priceOf(this.view().prices.getState()) ?? 0;
  }

  amountTerms(): AmountTerms {
    const { rule, account } = this.state.getState().market;
    return { unit: this.view().unit, account, quantityPrecision: rule?.quantityPrecision };
  }

  quickTrade(seite: HoldSide, weg: "schnell" | "guenstig", text: string, asks: boolean): void {
    dropOldPrices();
    const action = this._quickAction(seite, weg, text);
    if (typeof action === "string") {
      this.say(action);
      return;
    }
    this._clearMessages();
    const check = this._check(action);
    if (check.art === "nein") this.say(check.grund);
    else if (asks || check.art === "nachfragen") this.propose(action);
    else this._ask(action);
  }

  /** Asks the user to confirm an action. */
  propose(action: ChartTradeAction): void {
    this._clearMessages();
    // Remove the question "Send anyway?". It may be about the same order, and a user who answers both questions would
    // send the order twice.
    dropQuestion(this.place.panelId);
    this.state.setState({ pending: action });
  }

  /** Call when the user has pressed the X of an open order on the chart. */
  remove(linie: ChartOrderLine | ChartPlanLine): void {
    const { exchange, pair, panelId } = this.place;
    const digits = this.state.getState().market.rule?.pricePrecision;
    const order = futuresOrder(exchange, pair, linie, digits);
    const place = "trigger" in linie ? "a stop order's X on the chart" : "an order's X on the chart";
    const ask = (ja: () => void) => this.propose({ art: "frage", frage: order.question, ja, ton: "danger" });
    takeAway(order, { place, panelId, ask });
  }

  /** Asks the user to confirm a new order that was prepared in the order form on the chart. */
  proposeOpening(action: PlannedAction): void {
    this.propose({ ...action, eGen: this._unitChanges } as ChartTradeAction);
  }

  /** Call when the user has dropped an order's line at another price. */
  move(line: ChartOrderLine | ChartPlanLine, price: number): void {
    const { orders, plans, bestand } = this.state.getState().market;
    const isThere = [...orders, ...plans].some(({ id }) => id === line.id);
    if (!isThere || bestand !== "ok") {
      this.refresh();
      return;
    }
    const { gates, prices } = this.view();
    const ton = isPurchase(line) ? "buy" : "sell";
    const ask = (frage: string, ja: () => void) => this.propose({ art: "frage", frage, ja, ton });
    moveOrder(movedLine(this.place, line, price, prices), { panelId: this.place.panelId, gates, prices, ask });
  }

  confirm(): void {
    const { pending, isBusy } = this.state.getState();
    if (pending && isAsked(pending)) {
      this.state.setState({ pending: null });
      pending.ja();
      return;
    }
    dropOldPrices();
    if (!pending || isBusy) return;
    if (pending.art === "handeln") this.state.setState({ isFuturesKnown: true });
    this._ask(pending);
  }

  dropPending(): void {
    this.state.setState({ pending: null });
    this.refresh();
  }

  openDraft(seite: HoldSide, preis = draftPrice(seite, this.price())): void {
    if (!(preis > 0)) this.say(t("trade.priceWaiting"));
    this._draft(preis, (rounded) => ({ art: "oeffnen", seite, preis: rounded }));
  }

  closeDraft(preis: number): void {
    this._draft(preis, (rounded) => ({ art: "schliessen", preis: rounded, positionKey: null, prozent: 50 }));
    this.choosePosition();
  }

  /**
   * Call when the positions have changed. If the user is preparing an order that closes a position, and no position was
   * open or known so far, chooses the first one. Never replaces a chosen position, even if that position is gone.
   */
  choosePosition(): void {
    const [first] = this.view().positions() ?? [];
    this.changeDraft((draft) =>
      first && draft.art === "schliessen" && draft.positionKey === null
        ? { ...draft, positionKey: positionKey(first) }
        : draft,
    );
  }

  /** If the draft changes, drops its order that waits for confirmation, because that order still has the old price. */
  changeDraft(change: (draft: ChartOrderDraft) => ChartOrderDraft): void {
    const { draft, pending } = this.state.getState();
    const next = draft && change(draft);
    if (next === draft) return;
    this.state.setState({ draft: next, pending: pending && isOfDraft(pending) ? null : pending });
    dropQuestion(this.place.panelId);
  }

  dropDraft(): void {
    this.state.setState({ draft: null, pending: null });
    dropQuestion(this.place.panelId);
  }

  setExecution(ausfuehrung: Execution): void {
    this.state.setState({ ausfuehrung });
    dropQuestion(this.place.panelId);
  }

  /** Rounds a price to the number of decimals that the exchange accepts for the pair. */
  roundPrice(price: number): number {
    const { rule } = this.state.getState().market;
    if (rule) return roundToDigits(price, rule.pricePrecision);
    // While the pair's price steps are unknown, don't simply use two decimals. They could change the price of a cheap
    // coin a lot, or round it to 0.
    return price < 1 ? Number(price.toPrecision(5)) : roundToDigits(price, 2);
  }

  say(text: string): void {
    tellFault(this.place.panelId, text, null);
  }

  /** Returns the options for sending an action. `again` is called if the user wants to send it despite a warning. */
  sendOptions(again: () => void, isWanted: boolean): SendOptions {
    const { gates } = this.view();
    const { rule } = this.state.getState().market;
    return { ...this.place, rule, flag: gates.communityFlag(), isWanted, onWanted: again };
  }

  /** Runs the action, unless another action is running. Returns false if it didn't run. */
  async whileBusy(action: () => Promise<unknown>): Promise<boolean> {
    if (this.state.getState().isBusy) return false;
    this.state.setState({ isBusy: true });
    try {
      await action();
    } finally {
      this.state.setState({ isBusy: false });
    }
    return true;
  }

  private _ask(action: SentAction): void {
    const { gates } = this.view();
    const price = this.price();
    const run = () => void this._run(action, price);
    const drop = () => this.state.setState({ pending: null });
    gates.withCommunityAck(
      () => (isOpeningAction(action) ? this.view().gates.withLeverageAck(run, drop) : run()),
      drop,
    );
  }

  /** `asked` is the price at the moment when the user pressed the button. */
  private async _run(action: SentAction, asked: number, isWanted = false): Promise<void> {
    if (this._hasEnded) return this.say(t("chartHandel.kontextGewechselt"));
    const isRunning = await this.whileBusy(async () => {
      this._clearMessages();
      const fault = this._faultOf(action, asked);
      if (fault) return this.say(fault);
      const road = {
        ...this.sendOptions(() => void this._run(action, asked, true), isWanted),
        ...this._lastLook(action),
      };
      const outcome = await sendChartAction(action, road);
      const isOut = outcome && outcome.result !== "refused" && outcome.result !== "unsent";
      if (isOut && isOfDraft(action)) this.state.setState({ draft: null });
    });
    if (!isRunning) return this.say(t("chartHandel.beschaeftigt"));
    this.state.setState(({ pending }) => ({ pending: pending === action ? null : pending }));
    this.refresh();
  }

  /**
   * If the account's leverage has changed, drops an order that still waits for the user's confirmation, because the
   * typed margin would now buy another size.
   */
  private _noteLeverage({ account }: ChartMarket): void {
    // If the account couldn't be read this time, its leverage may still be the same. So keep the order that waits for
    // the user's confirmation.
    if (!account) return;
    const last = this._account;
    this._account = account;
    const { pending } = this.state.getState();
    if (!pending || !isOpeningAction(pending) || this.view().unit !== "usd") return;
    if (accountLeverage(account, pending.seite) === accountLeverage(last, pending.seite)) return;
    this.unitChanged();
    this.say(t("cryptoTrade.err.leverageChanged"));
  }

  private _lastLook(action: SentAction): Pick<SendOptions, "lastLook"> {
    if (!isOpeningAction(action) || this.view().unit !== "usd") return {};
    const { account } = this.state.getState().market;
    return { lastLook: () => leverageFault({ ...this.place, side: action.seite, account }) };
  }

  /** Returns the action for a quick trade, or the reason why there is none. */
  private _quickAction(seite: HoldSide, weg: "schnell" | "guenstig", text: string): OpeningAction | string {
    const { isBusy, market } = this.state.getState();
    if (isBusy) return t("chartHandel.beschaeftigt");
    const amount = parseChartAmount(text, seite, this.price(), this.amountTerms());
    if (!amount.ok) return amount.grund;
    if (!market.rule) return t("chartHandel.regelFehlt");
    const menge = tradableSize(amount.menge, market.rule);
    return { art: "handeln", seite, weg, menge, eGen: this._unitChanges };
  }

  /**
   * Returns why the action can't be sent now, or null. Call just before the action is sent, because the price, the unit
   * or the position may have changed since the user pressed the button.
   */
  private _faultOf(action: SentAction, asked: number): string | null {
    if (!this.state.getState().market.rule) return t("chartHandel.regelFehlt");
    if (!isOpeningAction(action)) return this._hasLostPosition(action) ? t("chartHandel.positionGeaendert") : null;
    if (action.eGen !== this._unitChanges) return t("chartHandel.einheitGewechselt");
    dropOldPrices();
    const price = this.price();
    if (action.art === "handeln" && price > 0 && !isStillPrice(asked, price)) return t("trade.ticketChanged");
    const check = this._check(action);
    return check.art === "nein" ? check.grund : null;
  }

  /** Returns true if the draft's position is gone. The draft must not close the next position on the same side. */
  private _hasLostPosition({ art }: ChartTradeAction): boolean {
    const { draft } = this.state.getState();
    if (draft?.art !== "schliessen" || (art !== "schliessen" && art !== "planSetzen")) return false;
    return (
      this.view()
        .positions()
        ?.every((one) => positionKey(one) !== draft.positionKey) ?? false
    );
  }

  private _check(action: OpeningAction): OpeningCheck {
    const { market } = this.state.getState();
    const now = steadyNow();
    if (!isFreshAccount(market.accountAt, now)) this.refresh();
    return checkOpening(action, market, this.price(), now);
  }

  private _draft(price: number, make: (rounded: number) => ChartOrderDraft): void {
    if (!(price > 0)) return;
    this._clearMessages();
    this.state.setState({ pending: null, draft: make(this.roundPrice(price)) });
    // The question names no price, so the user would think that it is about the new draft instead of the last one.
    dropQuestion(this.place.panelId);
  }

  private _clearMessages(): void {
    dropFault(this.place.panelId);
  }
}
