import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { launch } from "./harness";
import { LOCAL, openTicket } from "./order-ticket";

test("stop and target stand in view with the button that sends them, in every layout that has a ticket", async () => {
  const terminal = await launch();
  const { page, shell } = terminal;
  const { ticket, buy } = await openTicket(terminal, LOCAL);
  await page.setViewportSize({ width: 1480, height: 900 });
  await ticket.getByText("Klassisch", { exact: true }).click();
  const price = Number(/\d\.\d{5}/.exec(await buy.innerText())?.[0]);
  await ticket.getByRole("textbox", { name: "Stop-Loss" }).fill((price - 0.003).toFixed(5));
  await ticket.getByRole("textbox", { name: "Take-Profit" }).fill((price + 0.006).toFixed(5));
  for (const layout of ["beginner", "daytrader", "scalper", "multimon"]) {
    await shell.clickMenu(`layout.reset.${layout}`);
    const parts = [
      ticket.getByText(LOCAL.name),
      ticket.getByRole("textbox", { name: "Lot-Grösse" }),
      ticket.getByRole("textbox", { name: "Stop-Loss" }),
      ticket.getByRole("textbox", { name: "Take-Profit" }),
      ticket.getByText(/^Gewinn \+/),
      buy,
    ];
    await expect
      .poll(async () => [layout, ...(await Promise.all(parts.map(shownShare)))])
      .toEqual([layout, 1, 1, 1, 1, 1, 1]);
  }
});

/** How much of it is neither scrolled away nor cut. */
const shownShare = (part: Locator): Promise<number> =>
  part.first().evaluate(
    (element) =>
      new Promise<number>((resolve) => {
        new IntersectionObserver(([entry]) => resolve(entry?.intersectionRatio ?? 0)).observe(element);
      }),
  );
