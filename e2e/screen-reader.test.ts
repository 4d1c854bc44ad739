import { expect, test } from "vitest";
import { launch } from "./harness";
import { LOCAL, openTicket } from "./order-ticket";

test("a screen reader reads the outcome of an order", async () => {
  const terminal = await launch();
  const { ticket, showStops, buy } = await openTicket(terminal, LOCAL);
  await showStops.click();
  // Screen readers don't read a message that appears together with the element that announces it.
  const announced = ticket.locator("[aria-live=polite]");
  await expect.poll(() => announced.evaluateAll((all) => all.map((one) => one.checkVisibility()))).toEqual([true]);
  await buy.click();
  await announced.getByText(/^Buy .* EURUSD — Ausgeführt/).waitFor();
});
