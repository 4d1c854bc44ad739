import type { Terminal } from "../e2e/terminal";
import { besideBareRelay } from "./bare-relay";
import type { Row } from "./row";

const BARS = 5_000;
const ROUNDS = 20;

export const row: Row = {
  name: "5,000 bars of history from request to answer",
  unit: "ms",
  against: "a bare relay of the bridge's lines",
  measure: () => besideBareRelay({}, askForHistory),
};

async function askForHistory({ page }: Terminal): Promise<number> {
  await page.evaluate((count) => {
    const params = { connection_id: "mt5-1", symbol: "EURUSD", timeframe: "M1", count, from_pos: 0 };
    const timeAnswer = async () => {
      const begin = performance.now();
      const answer = await window.terminal?.bridge.history(params);
      const took = performance.now() - begin;
      const { bars } = (answer?.ok ? answer.result : {}) as { bars?: unknown[] };
      return bars?.length === count ? took : Number.NaN;
    };
    Object.assign(window, { timeAnswer });
  }, BARS);
  const timeAnswer = () => (window as unknown as { timeAnswer(): Promise<number> }).timeAnswer();
  // `timeAnswer` returns NaN until the bridge is ready, so this call waits for the bridge.
  await page.waitForFunction(timeAnswer);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) times.push(await page.evaluate(timeAnswer));
  return Math.min(...times);
}
