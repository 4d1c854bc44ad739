import { useEffect, useState } from "react";
import type { BridgeAccountEvent } from "../../../src/page-api/types";
import { addAccountListener } from "../prices/bridge-pushes";
import type { AccountFigures } from "../server/bridge-routes";
import { type BridgeDataSnapshot, bridgeDataSnapshot, subscribeBridgeAnswers } from "./bridge-data";
import { BrokerStore } from "./broker-store";

/** After a push from the bridge the server's slower figures are ignored for this long. */
export const ACCOUNT_PUSH_HOLD_MS = 6000;

export interface AccountSummary {
  broker: string | null;
  balance: number | null;
  equity: number | null;
  margin: number | null;
  freeMargin: number | null;
  profit: number | null;
}

/** The figures of the active account, as they come from the bridge and from the server. */
export function useAccountSummary(): AccountSummary | null {
  const activeId = BrokerStore((state) => state.activeBroker?.id ?? null);
  const [tracker] = useState(() => new AccountTracker());
  const [shown, show] = useState<{ of: string | null; summary: AccountSummary | null }>({ of: null, summary: null });
  useEffect(() => {
    const refresh = () => show((last) => (last.summary === tracker.summary ? last : current()));
    const current = () => ({ of: tracker.activeId, summary: tracker.summary });
    const ends = [
      subscribeBridgeAnswers((_, snapshot) => {
        tracker.takeData(snapshot, Date.now());
        refresh();
      }),
      addAccountListener((event) => {
        tracker.takePush(event, Date.now());
        refresh();
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [tracker]);
  useEffect(() => {
    if (tracker.activeId === activeId) return;
    tracker.follow(activeId);
    // The figures are here already: no need to show none until the next poll.
    tracker.takeData(bridgeDataSnapshot(), Date.now());
    show({ of: activeId, summary: tracker.summary });
  }, [tracker, activeId]);
  // Until the effects have run after a change of account, the old figures must not stand beside the new name.
  return shown.of === activeId ? shown.summary : null;
}

export class AccountTracker {
  summary: AccountSummary | null = null;
  activeId: string | null = null;
  /** The account whose figures are shown while none is active. */
  private _rememberedId: string | null = null;
  private _pushedAt = 0;

  follow(activeId: string | null): void {
    this.activeId = activeId;
    this._rememberedId = null;
    this._pushedAt = 0;
    this.summary = null;
  }

  takeData(snapshot: BridgeDataSnapshot, now: number): void {
    if (!snapshot.data || now - this._pushedAt < ACCOUNT_PUSH_HOLD_MS) return;
    const entries = snapshot.data.connections ?? [];
    const entry = entries.find((each) =>
      this.activeId === null ? hasAccountFigures(each?.account) : each?.connectionId === this.activeId,
    );
    const account = entry?.account;
    if (entry?.connectionId && account && hasAccountFigures(account)) {
      this._rememberedId = entry.connectionId;
      this._set(entry.broker || entry.accountLabel || null, account);
    } else if (this.activeId !== null) {
      this._rememberedId = this.activeId;
    } else if (this._rememberedId === null) {
      this.summary = null;
    }
  }

  takePush(event: BridgeAccountEvent, now: number): void {
    if (!event?.connection_id || !hasAccountFigures(event)) return;
    const target = this.activeId ?? this._rememberedId;
    if (target !== null && target !== event.connection_id) return;
    this._rememberedId = event.connection_id;
    this._pushedAt = now;
    this._set(this.summary?.broker ?? null, event);
  }

  /** Equal figures keep the record, so that nothing is drawn again. */
  private _set(broker: string | null, account: AccountFigures): void {
    const balance = finite(account.balance);
    const equity = finite(account.equity);
    const next: AccountSummary = {
      broker,
      balance,
      equity,
      margin: finite(account.margin),
      freeMargin: finite(account.freeMargin),
      profit: accountProfit(balance, equity, finite(account.profit)),
    };
    const last = this.summary;
    const same = last && (Object.keys(next) as (keyof AccountSummary)[]).every((name) => next[name] === last[name]);
    if (!same) this.summary = next;
  }
}

const FIGURES = ["balance", "equity", "margin", "freeMargin", "profit"] as const;

const finite = (value: unknown): number | null => (Number.isFinite(value) ? (value as number) : null);

export function hasAccountFigures(account: AccountFigures | null | undefined): boolean {
  return Boolean(account) && FIGURES.some((name) => finite(account?.[name]) !== null);
}

/** The given profit, else what equity tells of it, in whole cents. */
export function accountProfit(
  balance: number | null | undefined,
  equity: number | null | undefined,
  profit: number | null | undefined,
): number | null {
  if (profit !== null && profit !== undefined) return profit;
  if (balance === null || balance === undefined || equity === null || equity === undefined) return null;
  return Math.round((equity - balance) * 100) / 100;
}
