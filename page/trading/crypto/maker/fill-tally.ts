import { MAKER_EPSILON } from "./end-report";

/** Adds up how much of a maker run's amount was filled by its current order and by its ended orders. */
export class FillTally {
  private _byOver = 0;
  private _byCurrent = 0;

  constructor(private readonly _amount: number) {}

  get filled(): number {
    return this._byOver + this._byCurrent;
  }

  /** The run's amount minus what its ended orders have filled. This is the size of the next order. */
  get remaining(): number {
    return this._amount - this._byOver;
  }

  /** The run's amount minus everything that was filled, including the fills of the current order. */
  get rest(): number {
    return Math.max(0, this.remaining - this._byCurrent);
  }

  isFilled(): boolean {
    return this.remaining <= MAKER_EPSILON;
  }

  /** Updates the current order's filled amount. Ignores a lower amount, because it comes from an older state. */
  see(filled: number): void {
    this._byCurrent = Math.max(this._byCurrent, filled);
  }

  end(filled: number): void {
    this.see(filled);
    this._byOver += this._byCurrent;
    this._byCurrent = 0;
  }
}
