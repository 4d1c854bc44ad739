import type { Page } from "playwright-core";
import { Terminal } from "../e2e/terminal";
import type { Row } from "./row";

interface Figures {
  /** The time from the user's answer until the broker has received the last close, in ms. */
  last: number;
  /** The longest time between two frames from the user's answer until the message with the result, in ms. */
  longest: number;
}

let measured: Promise<{ value: Figures; baseline: Figures }> | undefined;

const rowOf = (name: string, figure: keyof Figures): Row => ({
  name,
  unit: "ms",
  against: "20 positions",
  async measure() {
    measured ??= (async () => ({ baseline: await closeAll(20), value: await closeAll(160) }))();
    const { value, baseline } = await measured;
    return { value: value[figure], baseline: baseline[figure] };
  },
});

export const row = [
  rowOf("160 positions closed by one press: time until the last close leaves", "last"),
  rowOf("160 positions closed by one press: longest time between two frames", "longest"),
];

async function closeAll(count: number): Promise<Figures> {
  const terminal = await Terminal.prepare();
  try {
    const { accounts } = terminal.world;
    const [id = ""] = accounts.connections().map((connection) => connection.id);
    accounts.pay(id, 1_000_000);
    for (let at = 0; at < count; at++)
      accounts.trade({ connection_id: id, command_id: `${at}`, action: "buy", symbol: "EURUSD", volume: 0.1 });
    await terminal.start();
    const { page, shell } = terminal;
    await terminal.usable();
    // Let the page finish its start, so that only the closes are measured.
    await page.waitForTimeout(10_000);
    await shell.clickMenu("trade.closeAll");
    const yes = page.getByRole("alertdialog").getByRole("button", { name: "Ja, alle schliessen" });
    await yes.waitFor();
    await page.waitForTimeout(1_000);
    const leftAt: number[] = [];
    const { trade } = accounts;
    accounts.trade = (command) => {
      // Closes of the account on another computer arrive later, because its bridge asks the server for them.
      if (command.connection_id === id) leftAt.push(performance.timeOrigin + performance.now());
      return trade(command);
    };
    const figures = measureFromPress(page);
    await yes.click();
    await page.getByText(/Position\(en\) geschlossen/).waitFor();
    const { pressedAt, longest } = await (await figures)();
    if (leftAt.length < count) throw new Error(`${leftAt.length} of ${count} positions were closed`);
    return { last: Math.max(...leftAt) - pressedAt, longest };
  } finally {
    await terminal.close();
  }
}

/** Call before the user's press. The returned function returns the time of the press, and the longest frame since. */
async function measureFromPress(page: Page) {
  const handle = await page.evaluateHandle(() => {
    const figures = { pressedAt: 0, longest: 0 };
    const now = () => performance.timeOrigin + performance.now();
    const press = () => {
      figures.pressedAt = now();
      let last = figures.pressedAt;
      const onFrame = () => {
        const time = now();
        figures.longest = Math.max(figures.longest, time - last);
        last = time;
        requestAnimationFrame(onFrame);
      };
      requestAnimationFrame(onFrame);
    };
    addEventListener("click", press, { capture: true, once: true });
    return figures;
  });
  return () => handle.jsonValue();
}
