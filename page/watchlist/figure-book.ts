import { createStore } from "../state/storage/create-store";
import { steadyNow } from "../state/when";
import {
  type DayOpen,
  type FiguresBySymbol,
  NO_FIGURES,
  type RowFigures,
  type RowQuote,
  withAges,
  withQuotes,
} from "./row-figures";

/**
 * The prices and other figures of one watchlist. Each cell subscribes only to its own row, so a new price doesn't
 * render the other rows.
 */
export class FigureBook {
  private readonly _shown = createStore<{ rows: FiguresBySymbol }>(() => ({ rows: new Map() }));
  private _rows: FiguresBySymbol = new Map();
  private _rests = false;

  readonly useFigures = (symbol: string): RowFigures => this._shown(({ rows }) => rows.get(symbol) ?? NO_FIGURES);

  of(symbol: string): RowFigures {
    return this._rows.get(symbol) ?? NO_FIGURES;
  }

  readonly take = (quotes: readonly RowQuote[]): void => this._set(withQuotes(this._rows, quotes));

  /** Removes the prices of these symbols, and marks the symbols as being without a source of prices. */
  clear(symbols: readonly string[]): void {
    const cleared = symbols.map((symbol) => [symbol, { ...NO_FIGURES, source: "none" }] as const);
    this._set(new Map<string, RowFigures>([...this._rows, ...cleared]));
  }

  setOpen(symbol: string, open: DayOpen | null): void {
    const last = this.of(symbol);
    if (last.open?.price !== open?.price || last.open?.from !== open?.from)
      this._set(new Map(this._rows).set(symbol, { ...last, open }));
  }

  lookAtAges(): void {
    this._set(withAges(this._rows, steadyNow()));
  }

  /** Keeps only the figures of these symbols, so that a symbol that is removed and added again shows no old price. */
  keepOnly(symbols: ReadonlySet<string>): void {
    this._set(new Map([...this._rows].filter(([symbol]) => symbols.has(symbol))));
  }

  /** Pass true while the user can't see the list. New figures are then stored, but not rendered. */
  rest(rests: boolean): void {
    this._rests = rests;
    this._set(this._rows);
  }

  private _set(rows: FiguresBySymbol): void {
    this._rows = rows;
    if (!this._rests && rows !== this._shown.getState().rows) this._shown.setState({ rows });
  }
}
