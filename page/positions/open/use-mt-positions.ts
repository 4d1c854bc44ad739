import { useEffect, useState } from "react";
import { subscribeBridgeAnswers } from "../../state/accounts/bridge-data";
import { addPositionsListener, addTickListener, requestTickSubscription } from "../../state/prices/bridge-pushes";
import { type BridgeData, bridgeApi } from "../../state/server/bridge-routes";
import type { MtPosition } from "./mt-position";
import { PositionBook } from "./position-book";

export interface MtPositions {
  /** Priced by the newest ticks, at most four times a second. */
  rows: readonly MtPosition[];
  connected: boolean;
  /** Until the first word about positions has come. */
  loading: boolean;
}

const REDRAW_MS = 250;

export interface LiveMtPositions extends MtPositions {
  /** Asks the server at once, for after a command. */
  refresh: () => void;
}

export function useMtPositions(panelId: string): LiveMtPositions {
  const [feed] = useState(() => new PositionFeed());
  const [shown, setShown] = useState<MtPositions>({ rows: [], connected: false, loading: true });
  useEffect(() => feed.open(panelId, setShown), [feed, panelId]);
  return { ...shown, refresh: feed.refresh };
}

/** Everything that the panel hears of positions, gathered between two redraws. */
class PositionFeed {
  private readonly _book = new PositionBook();
  private _connected = false;
  private _loading = true;
  private _isDirty = false;
  private _fetching = false;
  private _panelId = "";
  private _publish: ((positions: MtPositions) => void) | null = null;
  private readonly _subscribed = new Map<string, string>();

  open(panelId: string, publish: (positions: MtPositions) => void): () => void {
    this._publish = publish;
    this._panelId = panelId;
    const ends = [
      subscribeBridgeAnswers((data, { updatedAt }) => this._takeData(data, updatedAt)),
      addPositionsListener((event) => {
        if (!event?.connection_id) return;
        this._book.takePush(event);
        this._connected = true;
        this._isDirty = true;
        if (this._loading) this._redraw();
      }),
      addTickListener((tick) => {
        if (this._book.takeTick(tick)) this._isDirty = true;
      }),
    ];
    const timer = setInterval(() => this._isDirty && this._redraw(), REDRAW_MS);
    return () => {
      this._publish = null;
      clearInterval(timer);
      for (const end of ends) end();
      for (const id of this._subscribed.keys()) void requestTickSubscription(id, [], "watch", panelId);
      this._subscribed.clear();
    };
  }

  readonly refresh = async (): Promise<void> => {
    if (this._fetching || !this._publish) return;
    this._fetching = true;
    try {
      const data = await bridgeApi.data();
      if (data) this._takeData(data, Date.now());
    } catch {
      // The next poll tells.
    } finally {
      this._fetching = false;
    }
  };

  private _takeData(data: BridgeData, at: number): void {
    // An answer may come after the panel has gone: nobody would end what it subscribes to.
    if (!this._publish) return;
    this._book.takeData(data, at);
    this._connected = Boolean(data.connected);
    this._redraw();
  }

  private _redraw(): void {
    this._isDirty = false;
    this._loading = false;
    this._publish?.({ rows: this._book.priced(), connected: this._connected, loading: false });
    this._subscribe();
  }

  /** Hidden accounts' symbols included: they may be shown again at any moment. */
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
