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
  /** How long an accepted community exchange is: as long as this view, or the page, whose views then share it. */
  remembers: "view" | "page";
}

export interface RiskGates {
  /**
   * Goes on once the user has accepted that nobody tested the exchange; at once where that is no question. `onDropped`: he
   * has not, or what he was asked about has changed.
   */
  withCommunityAck(next: () => void, onDropped?: () => void): void;
  /** The same for the risks of leverage. Always goes on with true. */
  withLeverageAck(next: (acknowledged: true) => void, onDropped?: () => void): void;
  /** What a request says of it; to be asked when the request is built. */
  communityFlag(): { unverified_acknowledged?: true };
  /** What was asked about no longer holds: the question goes away. */
  drop(): void;
  /** Show them somewhere. */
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

  // An answer belongs to the exchange and the user that were asked about.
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
