/*
 * Fills the broker store with symbol names for each connected connection and with the full list
 * for the active broker. `followConnections` starts background loads, while `followActive` starts
 * a run that adopts a catalogue, waits for a background load or asks for the list itself. Both
 * paths share the loss counters: a load notes the counter when it starts, and its result is
 * discarded if the connection was lost in the meantime. `stop` is final, because nothing sets
 * `_live` to true again.
 */
import type { Connection } from "../types";
import { prefetchHistory } from "./broker-context-prefetch";
import { connectedById, isUsableBroker, lostConnections, symbolLoadStrategy } from "./broker-context-rules";
import { cancelSymbolLoad, loadSymbols, placeholderSymbol, type SymbolListResult } from "./broker-reads-symbols";
import { BrokerStore } from "./broker-store";
import {
  clearCryptoCatalogue,
  cryptoDisplaySymbols,
  exchangeOfConnection,
  hasCryptoCatalogue,
  isCryptoConnectionId,
} from "./crypto-catalogue";
import { holdSymbolLoad, setSymbolListComplete } from "./symbol-loads";

/**
 * 120 waits of 250 ms let the active broker wait up to 30 s for a background load. After that it
 * loads the list itself.
 */
const MAX_WAITS = 120;
const WAIT_MS = 250;
/**
 * With 14 pauses of 6 s between 15 attempts, giving up takes at least 84 s.
 */
const MAX_ATTEMPTS = 15;
const ATTEMPT_PAUSE_MS = 6000;

/**
 * Keeps the symbol lists of `BrokerStore`: the names of every connected connection, loaded in the background, and the
 * full list of the active broker. Each connection has at most one background load at a time, and a result counts only
 * while its connection stayed connected.
 */
export class SymbolLists {
  /** Whose list `symbols` of the store holds. */
  private _owner: string | null = null;
  private _live = true;
  /**
   * Tells for each listed connection whether it is connected. An id that is absent is no longer
   * listed.
   */
  private _connected = new Map<string, boolean>();
  /**
   * Holds ids from the start of their load, not from its end, so that repeated calls don't load
   * them again.
   */
  private readonly _loaded = new Set<string>();
  private readonly _inFlight = new Set<string>();
  /**
   * Counts are only raised. A flag would not reveal a connection that was lost and came back
   * during a load.
   */
  private readonly _losses = new Map<string, number>();
  /** Releases the holds of the loads that the last pass started. */
  private readonly _holds = new Map<string, () => void>();
  private _run: AbortController | null = null;

  get owner(): string | null {
    return this._owner;
  }

  stop(): void {
    this._live = false;
    this._run?.abort();
    this._supersede();
  }

  /** To be called when a connection came, went, or changed between connected and not. */
  followConnections(connections: readonly Connection[]): void {
    this._supersede();
    // Compares with the map of the previous call, so this must happen before `_connected` is
    // replaced.
    for (const id of lostConnections(this._connected, connections)) {
      this._loaded.delete(id);
      if (this._owner === id) this._owner = null;
      if (isCryptoConnectionId(id)) {
        dropCatalogue(id);
        cancelSymbolLoad(id);
      }
      this._losses.set(id, this._lossesOf(id) + 1);
    }
    this._connected = connectedById(connections);
    for (const { id } of connections) this._loadNames(id);
  }

  /** To be called when the active broker's record changed. */
  followActive(active: Connection | null): void {
    this._run?.abort();
    this._run = null;
    const store = BrokerStore.getState();
    if (!active) {
      if (this._owner !== null) {
        this._owner = null;
        store.setSymbols([]);
      }
      return;
    }
    if (!isUsableBroker(active)) {
      this._owner = null;
      store.setSymbols([]);
      store.setSymbolsLoading(false);
      store.setSymbolsError("not_connected");
      return;
    }
    // The record can change while the list stays valid, so the owner's list is kept without
    // another request.
    if (this._owner === active.id || this._adoptCatalogue(active)) return;
    this._owner = null;
    store.setSymbols([]);
    store.setSymbolsError(null);
    store.setSymbolsLoading(true);
    this._run = new AbortController();
    void this._fetchActive(active, this._run.signal);
  }

  /** What still runs ends in the background; it holds up no trade decision any longer. */
  private _supersede(): void {
    for (const [id, release] of this._holds) {
      this._loaded.delete(id);
      release();
    }
    this._holds.clear();
  }

  private _loadNames(id: string): void {
    if (!this._live || !this._connected.get(id) || this._loaded.has(id) || this._inFlight.has(id)) return;
    this._loaded.add(id);
    this._inFlight.add(id);
    const release = holdSymbolLoad(id);
    this._holds.set(id, release);
    // The counter is read now, at the start of the load. If it is 0 here and a loss raises it to
    // 1, `_takeNames` rejects the result.
    void this._takeNames(id, this._lossesOf(id)).then((again) => {
      // Must come before the repeated `_loadNames` below, which would otherwise return because of
      // this entry.
      this._inFlight.delete(id);
      release();
      if (this._holds.get(id) === release) this._holds.delete(id);
      if (again) this._loadNames(id);
    });
  }

  /** Answers whether the list must be loaded once more. */
  private async _takeNames(id: string, losses: number): Promise<boolean> {
    // A rejected load becomes an empty list, so the hold is released after a failure too.
    const result = await loadSymbols(id).catch(failedList);
    if (!this._live || !this._connected.has(id)) {
      this._loaded.delete(id);
      return false;
    }
    // The answer true asks for another load, but `_loadNames` starts it only if the connection is
    // connected again.
    if (losses !== this._lossesOf(id) || result.error === "veraltet") {
      this._loaded.delete(id);
      dropCatalogue(id);
      return true;
    }
    // `_supersede` may have removed the id while this load was running. Without this line, the
    // next pass would load the list again.
    if (this._connected.get(id)) this._loaded.add(id);
    setSymbolListComplete(id, result.error === null && !result.truncated);
    BrokerStore.getState().setConnectionSymbols(
      id,
      result.symbols.map(({ name }) => name),
    );
    return false;
  }

  private async _fetchActive(active: Connection, run: AbortSignal): Promise<void> {
    const { id, broker, platform } = active;
    const store = BrokerStore.getState();
    let attempts = 0;
    let waits = 0;
    while (!run.aborted) {
      // Determined anew in each round, because a background load may have ended or filled the
      // catalogue during the last pause.
      const strategy = symbolLoadStrategy({
        platform,
        katalogGeladen: catalogueNames(id).length > 0,
        hintergrundLaeuft: this._inFlight.has(id),
      });
      if (strategy === "uebernehmen" && this._adoptCatalogue(active)) return;
      if (strategy === "warten" && waits < MAX_WAITS) {
        waits++;
        await pause(WAIT_MS);
        continue;
      }
      const losses = this._lossesOf(id);
      const result = await loadSymbols(id).catch(failedList);
      // An outdated result isn't counted as an attempt. This check precedes the one for an ended
      // run, so the outdated catalogue is dropped in either case.
      if (result.error === "veraltet" || losses !== this._lossesOf(id)) {
        dropCatalogue(id);
        continue;
      }
      // After the wait, another broker may be active. Writing to the store now would overwrite
      // that broker's list.
      if (run.aborted) return;
      attempts++;
      if (result.symbols.length > 0) {
        this._owner = id;
        store.setSymbols(result.symbols, result.truncated);
        store.setSymbolsLoading(false);
        prefetchHistory(id, broker, platform, result.symbols);
        return;
      }
      if (attempts === MAX_ATTEMPTS) {
        store.setSymbolsLoading(false);
        store.setSymbolsError(result.error ?? "no_symbols");
        console.warn(
          `[broker-ctx] Keine Symbole von ${id} nach ${MAX_ATTEMPTS} Versuchen ` +
            `(letzter Grund: ${result.error ?? "—"}) — gebe auf.`,
        );
        return;
      }
      // Shows the latest reason while the loading state stays on, because more attempts follow.
      store.setSymbolsError(result.error);
      await pause(ATTEMPT_PAUSE_MS);
    }
  }

  /** An exchange's catalogue that is there already needs no request. */
  private _adoptCatalogue({ id }: Connection): boolean {
    const names = catalogueNames(id);
    if (names.length === 0) return false;
    this._owner = id;
    const store = BrokerStore.getState();
    store.setSymbols(names.map(placeholderSymbol));
    store.setSymbolsLoading(false);
    store.setSymbolsError(null);
    return true;
  }

  private _lossesOf(id: string): number {
    return this._losses.get(id) ?? 0;
  }
}

/**
 * Returns an empty list if the connection belongs to no exchange or the catalogue isn't loaded, so
 * callers need only check the length.
 */
function catalogueNames(connectionId: string): string[] {
  const exchange = exchangeOfConnection(connectionId);
  return exchange !== null && hasCryptoCatalogue(exchange) ? cryptoDisplaySymbols(exchange) : [];
}

function dropCatalogue(connectionId: string): void {
  const exchange = exchangeOfConnection(connectionId);
  if (exchange !== null) clearCryptoCatalogue(exchange);
}

/**
 * `truncated` is true so that a failed load never counts as a complete list.
 */
const failedList = (): SymbolListResult => ({ symbols: [], truncated: true, error: "no_symbols" });

/**
 * Ending a run doesn't cut this short. The run notices it only when the pause is over.
 */
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
