import { useEffect, useRef, useState } from "react";
import { newClientId } from "../../../state/client-id";
import { Confirmed } from "../../../state/server/confirmed";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { positionTpslApi } from "../../../state/server/tpsl-routes";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { toast } from "../../../ui";
import { isTooLate } from "../../commands/press";
import { logProtokoll } from "../../commands/protocol-store";
import { isFarStop } from "../../far-stop";
import { makerRunKey, protocolPlaceOf } from "../maker/maker-runs";
import { positionNow } from "../positions/free-coins";
import { resultOf, tradeErrorKeyOf } from "../trade-errors";
import { type TpslDraft, type TpslRule, tpslDraft } from "./tpsl-draft";
import { kindOfPlan, liesAbove } from "./tpsl-plans";
import { forgetUnclear, noteUnclear, readUnclear, type TpslPlace, type TpslUnclearRecord } from "./tpsl-unclear";
import { triggerFault } from "./trigger-look";

/**
 * After these errors, the exchange may have accepted the stop or target anyway. So the user may only send the same
 * request again. A changed request could create a second stop or target.
 */
export const RETRYABLE_TPSL_ERRORS: readonly string[] = [
  "exchangeUnreachable",
  "unknown",
  "idempotencyUnavailable",
  "inProgress",
  "rateLimit",
  "keyConflict",
];

export interface TpslOrderInput extends TpslPlace {
  position: CryptoPosition;
  /**
   * The trigger price until the user types another one, for example the price to which a line was dragged. Null to
   * suggest none.
   */
  triggerPrice: number | null;
  /** Null while the pair's rules aren't known. Without the rules, nothing can be sent. */
  rule: TpslRule | null;
  /** The stops and targets that the position already has. */
  plans: readonly PositionTpslPlan[];
  onDone: () => void;
}

export interface TpslOrder {
  draft: TpslDraft;
  /**
   * The text in the price field: the typed price, or else `triggerPrice`, rounded by the pair's rules. Null if the user
   * has typed nothing, and the rules aren't known yet or no price is suggested.
   */
  priceText: string | null;
  setPriceText: (text: string) => void;
  percentText: string;
  setPercentText: (text: string) => void;
  isSaving: boolean;
  /** True if it isn't known whether the exchange has the stop or target. It can then only be sent again unchanged. */
  isLocked: boolean;
  /** True if the stop is so far from the current price that it must be a typing error. It then can't be sent. */
  isFar: boolean;
  /** Why the last attempt has failed. */
  fault: string | null;
  canSend: boolean;
  send: () => Promise<void>;
}

/** The stops and targets that the exchange has accepted. */
const accepted = new Confirmed<true>();
const keyOf = ({ exchange, symbol, position, kind }: TpslPlace) => [exchange, symbol, position.holdSide, kind].join();

/** Returns true if the user has just set a stop or target that the exchange's list may not contain yet. */
export const isJustSet = (place: TpslPlace): boolean => accepted.since(steadyNow()).has(keyOf(place));

/**
 * Handles a stop or target from the user's input to the exchange's answer. If the answer is unclear, the user can only
 * send the same request again, with the same key.
 */
export function useTpslOrder(input: TpslOrderInput): TpslOrder {
  const { symbol, exchange, kind, triggerPrice, rule, plans, onDone } = input;
  const position = positionNow(exchange ?? "", input.position);
  const [form, setForm] = useState(() => formOf(input));
  if (form.kind !== kind) {
    const next = formOf(input);
    // Many users type the price first, and then choose between stop and target. So what they have typed stays.
    setForm(form.unclear || next.unclear ? next : { ...form, kind, fault: null });
  }
  const { unclear, typedPrice, percentText, fault } = form;
  const change = (patch: Partial<TpslForm>) => setForm((last) => ({ ...last, ...patch }));
  const [isSaving, setSaving] = useState(false);
  const isSending = useRef(false);
  const isSeen = useRef(false);
  useEffect(() => {
    isSeen.current = true;
    return () => {
      isSeen.current = false;
    };
  }, []);
  const wanted = Number(typedPrice ?? triggerPrice);
  const others = plans.filter((plan) => kindOfPlan(plan) === kind).map(({ size }) => size || position.size);
  const draft = tpslDraft(percentText, wanted, position, rule, unclear, others);
  const { percent, sizeText, triggerText } = draft;
  const isComplete = percent !== null && sizeText !== null && triggerText !== null;
  // An unclear stop can only be sent again unchanged, so its price can't be corrected.
  const isFar = kind === "sl" && !unclear && isFarStop(wanted, position.markPrice);
  const canSend = !isSaving && isComplete && !isFar;

  const fail = ({ triggerPriceStr }: TpslUnclearRecord, why: string) => {
    change({ fault: why });
    // If the dialog was closed meanwhile, for example because the position has changed, show the error elsewhere.
    // Otherwise, the user would rely on a stop that may not exist.
    if (!isSeen.current)
      toast.show({ text: `${kind.toUpperCase()} ${symbol} ${triggerPriceStr}: ${why}`, tone: "error" });
  };
  const send = async () => {
    // Also check `isSending`, because `canSend` is still true if the user presses twice in the same frame.
    if (!canSend || isSending.current || sizeText === null || triggerText === null) return;
    const pressedAt = steadyNow();
    isSending.current = true;
    setSaving(true);
    change({ fault: null });
    const record: TpslUnclearRecord = unclear ?? {
      key: newClientId(),
      triggerPrice: wanted,
      pctStr: percentText,
      sizeStr: sizeText,
      triggerPriceStr: triggerText,
    };
    try {
      const { holdSide } = position;
      const waitsForRise = liesAbove(kind, holdSide);
      const trigger = Number(record.triggerPriceStr);
      const found = await triggerFault({ exchange: exchange ?? "", symbol, trigger, waitsForRise, closes: position });
      if (found?.isPassed && unclear) {
        // The price has passed the trigger, so this stop can't be sent again. Forget it, so that a new one can be sent.
        forgetUnclear(input);
        change({ unclear: null });
      }
      if (found) return fail(record, found.text);
      if (isTooLate(pressedAt)) return fail(record, t("trade.tooLate"));
      noteUnclear(input, record);
      const planType = kind === "tp" ? "profit_plan" : "loss_plan";
      const body = { symbol, planType, triggerPrice: triggerText, holdSide, size: sizeText } as const;
      await positionTpslApi.place({ ...body, exchange: exchange ?? "" }, record.key);
      forgetUnclear(input);
      accepted.note(keyOf(input), true);
      const place = protocolPlaceOf(makerRunKey(exchange ?? "", symbol, holdSide));
      logProtokoll("order", place, `${kind.toUpperCase()} ${triggerText}`, { menge: sizeText });
      // The exchange's list may contain the new stop or target only seconds later, so tell the user now.
      const name = `${kind.toUpperCase()} ${symbol} ${triggerText}`;
      toast.show({ text: `${name}: ${t("cryptoTrade.orderPlaced")}`, tone: "success" });
      onDone();
    } catch (error) {
      const named = tradeErrorKeyOf(error);
      const isKnown = RETRYABLE_TPSL_ERRORS.includes(named) || resultOf(error) !== "unclear";
      const failure = isKnown ? named : "unknown";
      const isOpen = RETRYABLE_TPSL_ERRORS.includes(failure);
      if (!isOpen) forgetUnclear(input);
      change({ unclear: isOpen ? record : null });
      fail(record, t(`cryptoTrade.err.${failure}`));
    } finally {
      isSending.current = false;
      setSaving(false);
    }
  };
  return {
    draft,
    priceText: unclear || typedPrice === undefined ? triggerText : typedPrice,
    // Remove the error, because it was about the price before this change.
    setPriceText: (next) => change({ typedPrice: next, fault: null }),
    percentText,
    setPercentText: (next) => change({ percentText: next, fault: null }),
    isSaving,
    isLocked: unclear !== null,
    isFar,
    fault,
    canSend,
    send,
  };
}

interface TpslForm {
  kind: TpslPlace["kind"];
  unclear: TpslUnclearRecord | null;
  /** Undefined until the user has typed a price. */
  typedPrice?: string;
  percentText: string;
  fault: string | null;
}

function formOf(input: TpslPlace): TpslForm {
  const unclear = readUnclear(input);
  return { kind: input.kind, unclear, percentText: unclear?.pctStr ?? "100", fault: null };
}
