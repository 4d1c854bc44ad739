import { MAKER_EPSILON } from "./end-report";

/** How much of a run's amount its orders have filled: the one in the market, and those that are over. */
export class FillTally {
  private _byOver = 0;
  private _byCurrent = 0;

  constructor(private readonly _amount: number) {}

  get filled(): number {
    return this._byOver + this._byCurrent;
  }

  /** What the orders that are over have left for the next one. */
  get remaining(): number {
    return this._amount - this._byOver;
  }

  /** What nobody has filled yet. */
  get rest(): number {
    return Math.max(0, this.remaining - this._byCurrent);
  }

  isFilled(): boolean {
    return this.remaining <= MAKER_EPSILON;
  }

  /** An exchange that is behind may answer less than it has told before. */
  see(filled: number): void {
    this._byCurrent = Math.max(this._byCurrent, filled);
  }

  end(filled: number): void {
    this.see(filled);
    this._byOver += this._byCurrent;
    this._byCurrent = 0;
  }
}
