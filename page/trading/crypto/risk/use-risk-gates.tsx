import { type ReactNode, useEffect, useRef, useState } from "react";
import { AuthStore } from "../../../state/server/auth-store";
import { SettingsStore } from "../../../state/settings-store";
import type { Connection } from "../../../state/types";
import { CommunityExchangeAckDialog, LeverageAckDialog } from "./AcknowledgeDialogs";
import {
  acknowledgeCommunityExchange,
  isCommunityAcknowledged,
  isLeverageAcknowledged,
  LEVERAGE_ACK_VERSION,
  leverageAckKey,
  leverageAckMode,
  setLeverageAcknowledged,
} from "./risk-acknowledgements";

export interface RiskGatesOptions {
  exchange: string | null | undefined;
  exchangeName: string;
  tier: Connection["tier"] | null;
  /**
   * How long the user's consent to trade on an untested exchange is valid:
   * - "view": until this view is closed.
   * - "page": until the page is reloaded. The consent then also counts in all other views that use "page".
   */
  remembers: "view" | "page";
}

export interface RiskGates {
  /**
   * Calls `next` when the user has accepted that the exchange wasn't tested individually, or at once if the user
   * needn't be asked. Calls `onDropped` if the user cancels, or if the question no longer applies.
   */
  withCommunityAck(next: () => void, onDropped?: () => void): void;
  /** Like `withCommunityAck`, but asks the user to accept the risks of leverage. `next` always gets true. */
  withLeverageAck(next: (acknowledged: true) => void, onDropped?: () => void): void;
  /** Returns the field that tells the server that the user has accepted an untested exchange. Call for each request. */
  communityFlag(): { unverified_acknowledged?: true };
  /** Closes the open question. Call when the question no longer applies. */
  drop(): void;
  /** The dialogs with the questions. The component must render them. */
  dialogs: ReactNode;
}

interface Question {
  about: "community" | "leverage";
  next: () => void;
  onDropped: (() => void) | undefined;
}

export function useRiskGates({ exchange, exchangeName, tier, remembers }: RiskGatesOptions): RiskGates {
  const userId = AuthStore((state) => state.userId);
  const [about, setAbout] = useState<Question["about"] | null>(null);
  const question = useRef<Question | null>(null);
  const [accepted] = useState(() => new Set<string>());

  const take = (next: Question | null) => {
    const last = question.current;
    question.current = next;
    setAbout(next?.about ?? null);
    return last;
  };
  const ask = (next: Question) => take(next)?.onDropped?.();
  const drop = () => take(null)?.onDropped?.();
  const goOn = () => take(null)?.next();

  // Drop the question when the exchange or the user changes, because the answer would only be valid for the old ones.
  useEffect(() => drop, [exchange, userId]);

  const isAccepted = (name: string) => (remembers === "page" ? isCommunityAcknowledged(name) : accepted.has(name));
  const key = leverageAckKey(userId, exchange);
  const isCommunity = tier === "community" && Boolean(exchange);

  return {
    withCommunityAck: (next, onDropped) => {
      if (!isCommunity || isAccepted(exchange ?? "")) next();
      else ask({ about: "community", next, onDropped });
    },
    withLeverageAck: (next, onDropped) => {
      const { leverageAckDismissed } = SettingsStore.getState();
      const mode = leverageAckMode(isLeverageAcknowledged(key), leverageAckDismissed, userId, exchange);
      if (mode === "dialog") return void ask({ about: "leverage", next: () => next(true), onDropped });
      if (key) setLeverageAcknowledged(true, key);
      next(true);
    },
    communityFlag: () => (isCommunity && isAccepted(exchange ?? "") ? { unverified_acknowledged: true } : {}),
    drop,
    dialogs: (
      <>
        <CommunityExchangeAckDialog
          open={about === "community"}
          exchangeName={exchangeName}
          onCancel={drop}
          onConfirm={() => {
            if (remembers === "page") acknowledgeCommunityExchange(exchange ?? "");
            else accepted.add(exchange ?? "");
            goOn();
          }}
        />
        <LeverageAckDialog
          open={about === "leverage"}
          exchangeName={exchangeName}
          allowDontShowAgain={key !== null}
          onCancel={drop}
          onConfirm={(dontShowAgain) => {
            if (key) setLeverageAcknowledged(true, key);
            if (key && dontShowAgain) SettingsStore.getState().setLeverageAckDismissed(key, LEVERAGE_ACK_VERSION);
            goOn();
          }}
        />
      </>
    ),
  };
}
