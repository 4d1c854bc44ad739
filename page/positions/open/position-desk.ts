import { type MtPosition, ticketKey } from "../../state/accounts/mt-position";
import { decimalsOf } from "../../state/numbers";
import { createStore } from "../../state/storage/create-store";
import { t } from "../../texts";
import { targetById } from "../../trading/metatrader/command-target";
import { isDone, type MtCommandOutcome } from "../../trading/metatrader/mt-commands";
import { closePosition, closePositionPart, movePositionLevel } from "../../trading/metatrader/position-commands";
import { isVolumeOutdated, PositionLocksStore, whileFree } from "../../trading/metatrader/position-locks";
import { symbolDigits } from "../../trading/metatrader/symbol-maths";
import { findSymbolRecord, type SymbolTerms, symbolTerms } from "../../trading/metatrader/symbol-records";
import { toast } from "../../ui";
import { breakEvenStop, type Fault, partialLot, profitStop, signOf } from "./position-rules";

interface DeskState {
  error: string | null;
  /** Ticket key of the position whose partial close is being typed. */
  editing: string | null;
}

const ERROR_SHOWN_MS = 6000;

/** What a positions panel does to positions: one command at a time for each, and every failure said aloud. */
export class PositionDesk {
  readonly state = createStore<DeskState>(() => ({ error: null, editing: null }));
  private _errorTimer: ReturnType<typeof setTimeout> | undefined;
  private _isOpen = false;

  /** While the panel is on the screen. What fails after that is told in a toast. */
  open(): () => void {
    this._isOpen = true;
    return () => {
      this._isOpen = false;
      clearTimeout(this._errorTimer);
      this.state.setState({ error: null });
    };
  }

  async close(row: MtPosition): Promise<void> {
    const { ticket, connectionId } = row;
    if (ticket === null) return;
    await whileFree(ticketKey(connectionId, ticket), () => this._hear(closePosition({ connectionId, ticket })));
  }

  /** Moves the stop to the entry. */
  async breakEven(row: MtPosition): Promise<void> {
    const { openPrice, currentPrice } = row;
    const sign = signOf(row);
    if (!sign || openPrice === null || row.ticket === null) return;
    if (currentPrice === null) return this._say({ fault: "positions.beNoPrice" });
    await this._moveStop(row, row.ticket, (terms) => breakEvenStop(sign, openPrice, currentPrice, terms));
  }

  /** Moves the stop between entry and price. */
  async secureProfit(row: MtPosition): Promise<void> {
    const { openPrice, currentPrice } = row;
    const sign = signOf(row);
    if (!sign || openPrice === null || currentPrice === null || row.ticket === null) return;
    if ((currentPrice - openPrice) * sign <= 0) return this._say({ fault: "positions.slProfitNotYet" });
    await this._moveStop(row, row.ticket, (terms) => profitStop(sign, openPrice, currentPrice, terms));
  }

  async closePart(row: MtPosition, typed: number): Promise<void> {
    const { ticket, connectionId, volume } = row;
    if (ticket === null || !(typed > 0)) return this._say({ fault: "positions.partialInvalid" });
    const key = ticketKey(connectionId, ticket);
    // The buttons show it; a key can still come here.
    if (isVolumeOutdated(PositionLocksStore.getState(), key, volume)) return;
    await whileFree(key, async () => {
      // The server passes on no symbol lists: a relayed position's broker checks the lot himself.
      const terms =
        (await this._termsOf(row)) ?? (targetById(row.connectionId).local ? null : { volumeStep: 0, volumeMin: 0 });
      if (!terms) return this._say({ fault: "positions.symbolInfoUnavailable" });
      const part = partialLot(typed, volume, terms);
      if ("fault" in part) return this._say(part);
      if (await this._hear(closePositionPart({ connectionId, ticket }, part.lot, volume))) this.edit(null);
    });
  }

  /** Opens the partial close of one position, or closes it. */
  edit(key: string | null): void {
    this.state.setState({ editing: key });
  }

  private async _moveStop(
    row: MtPosition,
    ticket: string,
    stopFor: (terms: SymbolTerms) => { sl: number } | Fault,
  ): Promise<void> {
    const { connectionId } = row;
    await whileFree(ticketKey(connectionId, ticket), async () => {
      const terms = await this._termsOf(row);
      if (!terms) return this._say({ fault: "positions.symbolInfoUnavailable" });
      const stop = stopFor(terms);
      if ("fault" in stop) return this._say(stop);
      await this._hear(movePositionLevel({ connectionId, ticket }, "sl", stop.sl));
    });
  }

  /** Answers whether the command was carried out, and says what stood against it. */
  private async _hear(command: Promise<MtCommandOutcome>): Promise<boolean> {
    this._show(null);
    const outcome = await command;
    if (!isDone(outcome)) this._show(outcome.message);
    return isDone(outcome);
  }

  /** Null when the account's symbols can't be read. */
  private async _termsOf({ connectionId, symbol, currentPrice }: MtPosition): Promise<SymbolTerms | null> {
    if (!symbol) return symbolTerms(null, "");
    const found = await findSymbolRecord(connectionId, symbol);
    if (found.art === "unavailable") return null;
    // Relayed accounts tell no digits, and a name alone too few for a cheap coin: its stop would be rounded away.
    const digits = Math.max(symbolDigits(symbol), decimalsOf(currentPrice ?? 0));
    return symbolTerms(found.art === "ok" ? found.record : null, symbol, digits);
  }

  private _say({ fault, values }: Fault): void {
    this._show(t(fault, values));
  }

  private _show(error: string | null): void {
    clearTimeout(this._errorTimer);
    if (error && !this._isOpen) {
      toast.show({ text: error, tone: "error" });
      return;
    }
    this.state.setState({ error });
    if (error) this._errorTimer = setTimeout(() => this.state.setState({ error: null }), ERROR_SHOWN_MS);
  }
}
