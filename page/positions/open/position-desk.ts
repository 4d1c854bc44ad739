import { isCurrent } from "../../state/accounts/account-figures";
import { accountNewsNow } from "../../state/accounts/account-news";
import { type MtPosition, ticketKey } from "../../state/accounts/mt-position";
import { findSymbolRecord, type SymbolTerms, symbolTerms } from "../../state/accounts/symbols/symbol-records";
import { createStore } from "../../state/storage/create-store";
import { steadyNow } from "../../state/when";
import { t } from "../../texts";
import { isTooLate } from "../../trading/commands/press";
import { type CommandAction, whileFree } from "../../trading/commands/running-commands";
import { tellFault } from "../../trading/commands/tell-outcome";
import { targetById } from "../../trading/metatrader/sending/command-target";
import { isVolumeOutdated, PartClosesStore } from "../../trading/metatrader/sending/part-closes";
import {
  closePosition,
  closePositionPart,
  movePositionLevel,
} from "../../trading/metatrader/sending/position-commands";
import { formatPrice } from "../../ui/format";
import { breakEvenStop, type Fault, partialLot, profitStop, signOf } from "./position-rules";

interface DeskState {
  /** The key of the position whose lot field for a partial close is open. Null if no lot field is open. */
  editing: string | null;
}

/** The actions of a positions panel's buttons. Most do nothing while another command for the position is running. */
export class PositionDesk {
  readonly state = createStore<DeskState>(() => ({ editing: null }));

  constructor(private readonly _panelId: string) {}

  async close(row: MtPosition, isWanted = false): Promise<void> {
    const press = { panelId: this._panelId, isWanted, onWanted: () => void this.close(row, true) };
    await this._whileFree(row, "close", (ticket) => closePosition({ connectionId: row.connectionId, ticket }, press));
  }

  /** Moves the stop to the entry price. */
  async breakEven(row: MtPosition): Promise<void> {
    const { openPrice, currentPrice } = row;
    const sign = signOf(row);
    if (!sign || openPrice === null || row.ticket === null) return;
    if (currentPrice === null) return this._say({ fault: "positions.beNoPrice" });
    await this._moveStop(row, (terms) => breakEvenStop(sign, openPrice, currentPrice, terms));
  }

  /** Moves the stop between the entry price and the current price, so that a part of the profit is secured. */
  async secureProfit(row: MtPosition): Promise<void> {
    const { openPrice, currentPrice } = row;
    const sign = signOf(row);
    if (!sign || openPrice === null || currentPrice === null || row.ticket === null) return;
    // The stop depends on the current price, so refuse if that price is outdated, for example after the computer slept.
    const { receivedAt } = accountNewsNow().positions.get(row.connectionId) ?? {};
    if (!isCurrent(receivedAt, steadyNow())) return this._say({ fault: "trade.priceWaiting" });
    if ((currentPrice - openPrice) * sign <= 0) return this._say({ fault: "positions.slProfitNotYet" });
    await this._moveStop(row, (terms) => profitStop(sign, openPrice, currentPrice, terms));
  }

  async closePart(row: MtPosition, typed: number, isWanted = false): Promise<void> {
    const { ticket, connectionId, volume } = row;
    if (ticket === null || !(typed > 0)) return this._say({ fault: "positions.partialInvalid" });
    // The buttons are disabled while the volume is outdated, but the Enter key in the lot field still calls this.
    if (isVolumeOutdated(PartClosesStore.getState(), ticketKey(connectionId, ticket), volume)) return;
    await this._whileFree(row, "part", async () => {
      const pressedAt = steadyNow();
      // The server has no symbol lists. So if an account is connected through the server, accept any lot size here. The
      // broker will check it.
      const terms =
        (await this._termsOf(row)) ?? (targetById(connectionId)?.local ? null : { volumeStep: 0, volumeMin: 0 });
      if (isTooLate(pressedAt)) return this._say({ fault: "trade.tooLate" });
      if (!terms) return this._say({ fault: "positions.symbolInfoUnavailable" });
      const part = partialLot(typed, volume, terms);
      if ("fault" in part) return this._say(part);
      const press = { panelId: this._panelId, isWanted, onWanted: () => void this.closePart(row, part.lot, true) };
      if (!(await closePositionPart({ connectionId, ticket }, press, part.lot, volume))) return;
      // Close the lot field, because the typed lots were meant for the position before this partial close. But keep the
      // lot field of another position, which the user may have opened in the meantime.
      if (this.state.getState().editing === ticketKey(connectionId, ticket)) this.edit(null);
    });
  }

  /** Opens the lot field for a partial close of this position. Null closes the field. */
  edit(key: string | null): void {
    this.state.setState({ editing: key });
  }

  private async _moveStop(row: MtPosition, stopFor: (terms: SymbolTerms) => { sl: number } | Fault): Promise<void> {
    const { connectionId, sl } = row;
    await this._whileFree(row, "modify", async (ticket) => {
      const pressedAt = steadyNow();
      const terms = await this._termsOf(row);
      if (isTooLate(pressedAt)) return this._say({ fault: "trade.tooLate" });
      if (!terms) return this._say({ fault: "positions.symbolInfoUnavailable" });
      const stop = stopFor(terms);
      if ("fault" in stop) return this._say(stop);
      // The buttons "BE" and "SL+" promise less risk, so refuse if the current stop already secures as much or more.
      if (sl !== null && (sl - stop.sl) * (signOf(row) ?? 0) >= 0)
        return this._say({ fault: "positions.stopIsNearer", values: { sl: formatPrice(sl, terms.digits) } });
      await movePositionLevel({ connectionId, ticket }, this._panelId, "sl", stop.sl, terms.digits);
    });
  }

  private async _whileFree(
    { connectionId, ticket }: MtPosition,
    action: CommandAction,
    run: (ticket: string) => Promise<unknown>,
  ): Promise<void> {
    if (ticket !== null) await whileFree({ account: connectionId, ticket }, { action }, () => run(ticket));
  }

  /** Returns the symbol's trading rules, such as its lot step. Null if the account's symbols can't be read. */
  private async _termsOf({ connectionId, symbol }: MtPosition): Promise<SymbolTerms | null> {
    if (!symbol) return symbolTerms(null, "", connectionId);
    const found = await findSymbolRecord(connectionId, symbol);
    return found.art === "unavailable"
      ? null
      : symbolTerms(found.art === "ok" ? found.record : null, symbol, connectionId);
  }

  private _say({ fault, values }: Fault): void {
    tellFault(this._panelId, t(fault, values));
  }
}
