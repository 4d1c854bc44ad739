import { t } from "../../texts";
import { formatSize } from "../../ui";
import { formatCryptoPrice } from "../crypto/figures";
import type { HoldSide } from "../crypto/orders/order-lines";

/** How an order is executed once its trigger price is reached. */
export type Execution = "market" | "limit";

/**
 * `menge` is in coins. `eGen` is the number of changes of unit and leverage before the action was created. If there is
 * another change before an order to open a position is sent, the order isn't sent: the amount that the user typed would
 * now mean another number of coins.
 */
export type ChartTradeAction =
  | { art: "handeln"; seite: HoldSide; weg: "schnell" | "guenstig"; menge: string; eGen: number }
  | { art: "setzen"; seite: HoldSide; preis: number; menge: string; eGen: number }
  | { art: "schliessen"; holdSide: HoldSide; preis: number; menge: number; prozent: number }
  | {
      art: "planSetzen";
      seite: HoldSide;
      aktion: "open" | "close";
      trigger: number;
      menge: string;
      ausfuehrung: Execution;
      eGen: number;
    }
  | Asked;

/** Asks the user before an open order is moved or cancelled. If the user agrees, `ja` moves or cancels the order. */
interface Asked {
  art: "frage";
  frage: string;
  ja: () => void;
  /** The colour of the button that calls `ja`. "danger" if the order is cancelled. */
  ton: "danger" | "buy" | "sell";
}

export type OpeningAction = Extract<ChartTradeAction, { eGen: number }>;

/**
 * The actions whose commands `ChartDesk` sends. `Asked` isn't among them, because its own function `ja` moves or
 * cancels the open order.
 */
export type SentAction = Exclude<ChartTradeAction, Asked>;

type Unsigned<Action> = Action extends unknown ? Omit<Action, "eGen"> : never;
/**
 * An action as a form creates it, without `eGen` (the number of changes of unit and leverage). `ChartDesk` adds `eGen`,
 * because only `ChartDesk` counts these changes.
 */
export type PlannedAction = Unsigned<OpeningAction>;

/** Returns true if the action opens or increases a position. */
export const isOpeningAction = (action: ChartTradeAction): action is OpeningAction =>
  action.art === "handeln" || action.art === "setzen" || (action.art === "planSetzen" && action.aktion === "open");

/** Returns true if the action was made from a draft, which the user can still change during the question. */
export const isOfDraft = ({ art }: ChartTradeAction): boolean =>
  art === "setzen" || art === "schliessen" || art === "planSetzen";

export const isAsked = (action: ChartTradeAction): action is Asked => action.art === "frage";

export const kaufText = (seite: HoldSide): string => t(seite === "long" ? "chartOrder.kauf" : "chartOrder.verkauf");
export const sideText = (seite: HoldSide): string => (seite === "long" ? "Long" : "Short");
export const executionText = (execution: Execution): string =>
  t(execution === "limit" ? "chartOrder.limitAus" : "chartOrder.marktAus");

/** Values for the text that asks the user to confirm an action. The precisions are numbers of decimals. */
export interface PairNames {
  symbol: string;
  boerse: string;
  pricePrecision: number | undefined;
  quantityPrecision: number;
}

export function questionOf(action: ChartTradeAction, names: PairNames, hint: string): string {
  const { symbol, boerse } = names;
  const price = (value: number) => formatCryptoPrice(value, names.pricePrecision);
  switch (action.art) {
    case "handeln": {
      const { seite, weg, menge } = action;
      const values = { seite: t(`chartHandel.${seite}`), menge, symbol, weg: t(`chartHandel.${weg}`), boerse };
      return `${t("chartHandel.frage", values)} ${hint}`.trim();
    }
    case "setzen": {
      const { seite, preis, menge } = action;
      return t("chartOrder.frageSetzen", { seite: kaufText(seite), preis: price(preis), menge, symbol, boerse });
    }
    case "schliessen": {
      const { prozent, holdSide, menge, preis } = action;
      const size = formatSize(menge, names.quantityPrecision);
      const values = { prozent, seite: sideText(holdSide), menge: size, preis: price(preis), symbol };
      return t("chartOrder.frageSchliessen", values);
    }
    case "planSetzen": {
      const { seite, aktion, trigger, menge, ausfuehrung } = action;
      const side = aktion === "close" ? t("chartOrder.schliessen") : kaufText(seite);
      const art = executionText(ausfuehrung);
      return t("chartOrder.fragePlanSetzen", { seite: side, trigger: price(trigger), menge, art, symbol, boerse });
    }
    case "frage":
      return action.frage;
  }
}
