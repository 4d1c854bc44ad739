import { useEffect, useRef, useState } from "react";
import { logProtokoll } from "../../../positions/protocol/protocol-store";
import { newClientId } from "../../../state/client-id";
import { soonOrFailed } from "../../../state/server/api-client";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { positionTpslApi } from "../../../state/server/tpsl-routes";
import { t } from "../../../texts";
import { toast } from "../../../ui";
import { makerRunKey, protocolPlaceOf } from "../../maker/maker-runs";
import { tradeErrorKeyOf } from "../trade-errors";
import { type TpslDraft, type TpslRule, tpslDraft } from "./tpsl-draft";
import { forgetUnclear, noteUnclear, readUnclear, type TpslPlace, type TpslUnclearRecord } from "./tpsl-unclear";

/** After these the exchange may have the plan all the same. */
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
  /** Where the line was dragged to. */
  triggerPrice: number;
  rule: TpslRule;
  onDone: () => void;
}

export interface TpslOrder {
  draft: TpslDraft;
  percentText: string;
  setPercentText: (text: string) => void;
  isSaving: boolean;
  /** What was sent may be there: only the very same can be sent again. */
  isLocked: boolean;
  /** Of the last attempt; its text is "cryptoTrade.err.<key>". */
  errorKey: string | null;
  canSend: boolean;
  send: () => Promise<void>;
}

/** One stop or target from the choice of its size to the exchange's word, under one key as long as nobody knows. */
export function useTpslOrder(input: TpslOrderInput): TpslOrder {
  const { position, symbol, exchange, kind, triggerPrice, rule, onDone } = input;
  const [unclear, setUnclear] = useState<TpslUnclearRecord | null>(() => readUnclear(input));
  const [percentText, setPercentText] = useState(unclear?.pctStr ?? "100");
  const [isSaving, setSaving] = useState(false);
  const [errorKey, setErrorKey] = useState<string | null>(null);
  const isSending = useRef(false);
  const isSeen = useRef(false);
  useEffect(() => {
    isSeen.current = true;
    return () => {
      isSeen.current = false;
    };
  }, []);
  const draft = tpslDraft(percentText, triggerPrice, position, rule, unclear);
  const { percent, sizeText, triggerText, isOverbooked } = draft;
  const canSend = !isSaving && percent !== null && sizeText !== null && triggerText !== null && !isOverbooked;

  const send = async () => {
    // Two presses in one frame see the same state.
    if (!canSend || isSending.current || sizeText === null || triggerText === null) return;
    isSending.current = true;
    setSaving(true);
    setErrorKey(null);
    const record: TpslUnclearRecord = unclear ?? {
      key: newClientId(),
      triggerPrice,
      pctStr: percentText,
      sizeStr: sizeText,
      triggerPriceStr: triggerText,
    };
    noteUnclear(input, record);
    try {
      const planType = kind === "tp" ? "profit_plan" : "loss_plan";
      const { holdSide } = position;
      const body = { symbol, planType, triggerPrice: triggerText, holdSide, size: sizeText } as const;
      await soonOrFailed(positionTpslApi.place({ ...body, exchange: exchange ?? "" }, record.key));
      forgetUnclear(input);
      const place = protocolPlaceOf(makerRunKey(exchange ?? "", symbol, holdSide));
      logProtokoll("order", place, `${kind.toUpperCase()} ${triggerText}`, { menge: sizeText });
      onDone();
    } catch (error) {
      const failure = tradeErrorKeyOf(error);
      const isOpen = RETRYABLE_TPSL_ERRORS.includes(failure);
      if (!isOpen) forgetUnclear(input);
      setUnclear(isOpen ? record : null);
      setErrorKey(failure);
      // The position has changed meanwhile, and the question went with it: he would believe in a stop that isn't there.
      if (!isSeen.current) {
        const text = `${kind.toUpperCase()} ${symbol} ${record.triggerPriceStr}: ${t(`cryptoTrade.err.${failure}`)}`;
        toast.show({ text, tone: "error" });
      }
    } finally {
      isSending.current = false;
      setSaving(false);
    }
  };
  return { draft, percentText, setPercentText, isSaving, isLocked: unclear !== null, errorKey, canSend, send };
}
