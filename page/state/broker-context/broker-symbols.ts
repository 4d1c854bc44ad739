import { BrokerStore } from "../accounts/broker-store";
import { connectedById, isUsableBroker } from "../accounts/connection-rules";
import type { SymbolListResult } from "../accounts/symbols/read-symbols";
import { holdSymbolLoad, setSymbolListComplete } from "../accounts/symbols/symbol-list-status";
import { isCompleteList, loadSymbols, loadSymbolsInTurn, SymbolListsStore } from "../accounts/symbols/symbol-lists";
import { atOnce } from "../turns";
import type { Connection } from "../types";
import { prefetchHistory } from "./prefetch-history";

/** Copies the symbol names of every connected account, and the active broker's complete list, into `BrokerStore`. */
export class BrokerSymbols {
  private _told: ReadonlyMap<string, SymbolListResult> = new Map();
  private _connected: ReadonlyMap<string, boolean> = new Map();
  private _active: Connection | null = null;
  /** The list that `BrokerStore` shows as `symbols`. */
  private _shown: SymbolListResult | null = null;
  readonly stop: () => void;

  constructor() {
    this.stop = SymbolListsStore.subscribe(() => this._tell());
    this._tell();
  }

  /** The id of the connection whose list is in `BrokerStore` as `symbols`, or null. */
  get owner(): string | null {
    return this._shown && this._active ? this._active.id : null;
  }

  /** Call when a connection was added, removed, connected or disconnected. */
  followConnections(connections: readonly Connection[]): void {
    const before = this._connected;
    this._connected = connectedById(connections);
    for (const [id, isConnected] of this._connected) {
      if (!isConnected || before.get(id)) continue;
      // Trade panels must not choose an account for a symbol before the new account's symbol list has arrived, because
      // the new account may trade the symbol, too.
      const release = holdSymbolLoad();
      void loadSymbolsInTurn(id).then(release);
    }
  }

  /** Call when another broker became active, or when the active broker's data changed. */
  followActive(active: Connection | null): void {
    const isSame = active?.id === this._active?.id;
    this._active = active;
    const store = BrokerStore.getState();
    const isUsable = active !== null && isUsableBroker(active);
    const list = isUsable ? SymbolListsStore.getState().lists.get(active.id) : undefined;
    if (list && isSame && list === this._shown) return;
    this._shown = null;
    store.setSymbols([]);
    store.setSymbolsError(active && !isUsable ? "not_connected" : null);
    store.setSymbolsLoading(isUsable);
    if (list) this._show(active as Connection, list);
    else if (isUsable) void atOnce(loadSymbols(active.id));
  }

  private _tell(): void {
    const { lists } = SymbolListsStore.getState();
    const told = this._told;
    this._told = lists;
    for (const [id, list] of lists) {
      if (told.get(id) === list) continue;
      setSymbolListComplete(id, isCompleteList(list));
      BrokerStore.getState().setConnectionSymbols(
        id,
        list.symbols.map(({ name }) => name),
      );
    }
    const active = this._active;
    const list = active && lists.get(active.id);
    if (list && list !== this._shown) this._show(active, list);
  }

  private _show({ id, broker, platform }: Connection, list: SymbolListResult): void {
    const store = BrokerStore.getState();
    const { symbols, error } = list;
    if (symbols.length > 0) this._shown = list;
    store.setSymbols(symbols);
    store.setSymbolsLoading(false);
    if (symbols.length === 0) store.setSymbolsError(error ?? "no_symbols");
    else if (platform !== "crypto") prefetchHistory(id, broker, platform, symbols);
  }
}
