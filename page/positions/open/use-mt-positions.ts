import { useEffect, useState } from "react";
import {
  type AccountNews,
  followAccounts,
  hasHeardOfPositions,
  isAnyAccountConnected,
} from "../../state/accounts/account-news";
import { addTickListener, requestTickSubscription } from "../../state/accounts/bridge-pushes";
import type { MtPosition } from "../../state/accounts/mt-position";
import type { PositionsByAccount } from "../../state/accounts/mt-positions";
import { BeatView } from "../../state/beat";
import { PositionBook } from "./position-book";

export interface MtPositions {
  /** The positions with the newest prices. Updated at most four times a second. */
  rows: readonly MtPosition[];
  connected: boolean;
  /** True until the first data about positions arrives. */
  loading: boolean;
}

const REDRAW_MS = 250;

export function useMtPositions(panelId: string): MtPositions {
  const [shown, setShown] = useState<MtPositions>({ rows: [], connected: false, loading: true });
  useEffect(() => {
    const feed = new PositionFeed(panelId, setShown);
    return () => feed.close();
  }, [panelId]);
  return shown;
}

/** Collects new positions and prices, and hands them to the panel together, at most every `REDRAW_MS`. */
class PositionFeed {
  private readonly _book = new PositionBook();
  private _positions: PositionsByAccount | undefined;
  private _news = { connected: false, loading: true };
  private readonly _view = new BeatView(() => this._redraw());
  private readonly _subscribed = new Map<string, string>();
  private readonly _ends: (() => void)[];

  constructor(
    private readonly _panelId: string,
    private readonly _publish: (positions: MtPositions) => void,
  ) {
    this._ends = [
      () => this._view.end(),
      followAccounts((news) => this._take(news)),
      addTickListener((tick) => {
        if (this._book.takeTick(tick)) this._view.changed(REDRAW_MS);
      }),
    ];
  }

  close(): void {
    for (const end of this._ends) end();
    for (const id of this._subscribed.keys()) void requestTickSubscription(id, [], "watch", this._panelId);
  }

  private _take(news: AccountNews): void {
    const connected = isAnyAccountConnected(news);
    if (connected === this._news.connected && news.positions === this._positions) return;
    this._news = { connected, loading: !hasHeardOfPositions(news) };
    const isFirst = this._positions === undefined;
    this._positions = news.positions;
    this._book.take(news.positions);
    if (isFirst) this._view.show();
    else this._view.changed(REDRAW_MS);
  }

  private _redraw(): void {
    this._publish({ rows: this._book.priced(), ...this._news });
    this._subscribe();
  }

  /** Subscribes to the prices of all positions, even of hidden accounts, because the user can show them at any time. */
  private _subscribe(): void {
    const wanted = new Map<string, Set<string>>();
    for (const { connectionId, symbol } of this._book.rows)
      if (symbol) wanted.set(connectionId, (wanted.get(connectionId) ?? new Set()).add(symbol));
    for (const id of this._subscribed.keys()) if (!wanted.has(id)) wanted.set(id, new Set());
    for (const [id, symbols] of wanted) {
      const list = [...symbols].sort();
      const text = JSON.stringify(list);
      if (this._subscribed.get(id) === text) continue;
      if (list.length > 0) this._subscribed.set(id, text);
      else this._subscribed.delete(id);
      void requestTickSubscription(id, list, "watch", this._panelId);
    }
  }
}
