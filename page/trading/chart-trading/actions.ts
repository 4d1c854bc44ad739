import { t } from "../../texts";
import { formatSize } from "../../ui";
import { formatCryptoPrice } from "../crypto/figures";
import type { HoldSide } from "../crypto/orders/order-lines";

/** How an order that waits for its price is carried out then. */
export type Execution = "market" | "limit";

/** `eGen` counts the changes of the amount's unit up to then. Amounts are coins. */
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

/** What an act asks about an order that waits, and carries out itself. */
interface Asked {
  art: "frage";
  frage: string;
  ja: () => void;
  /** What its answer does. */
  ton: "danger" | "buy" | "sell";
}

export type OpeningAction = Extract<ChartTradeAction, { eGen: number }>;

/** What the desk sends itself. */
export type SentAction = Exclude<ChartTradeAction, Asked>;

type Unsigned<Action> = Action extends unknown ? Omit<Action, "eGen"> : never;
/** As a form makes it: the desk adds the unit's count. */
export type PlannedAction = Unsigned<OpeningAction>;

/** Whether it adds to what is at risk. */
export const isOpeningAction = (action: ChartTradeAction): action is OpeningAction =>
  action.art === "handeln" || action.art === "setzen" || (action.art === "planSetzen" && action.aktion === "open");

export const isAsked = (action: ChartTradeAction): action is Asked => action.art === "frage";

export const kaufText = (seite: HoldSide): string => t(seite === "long" ? "chartOrder.kauf" : "chartOrder.verkauf");
export const sideText = (seite: HoldSide): string => (seite === "long" ? "Long" : "Short");
export const executionText = (execution: Execution): string =>
  t(execution === "limit" ? "chartOrder.limitAus" : "chartOrder.marktAus");

/** The pair as the questions and messages name it. */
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
