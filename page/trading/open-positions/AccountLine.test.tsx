import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { t } from "../../texts";
import { AccountLine } from "./AccountLine";

afterEach(cleanup);

test.each([
  ["crossed", "USDT · Cross"],
  ["isolated", "USDT · Isolated"],
  [undefined, "USDT"],
])("shows the margin mode only if the exchange has named it: %s", (marginMode, text) => {
  const konto = { guthabenUsdt: 1, ...(marginMode && { marginMode }) };
  const { container } = render(<AccountLine konto={konto} positions={[]} />);
  expect(container.querySelector("dl")?.lastChild?.textContent).toBe(text);
});

test("once all positions are closed, no result of 0 is shown, because the last close may have been a loss", () => {
  render(<AccountLine konto={{ guthabenUsdt: 1 }} positions={[]} />);
  for (const name of ["Realisiert", "Gebuehren", "Funding", "Netto"])
    expect(screen.getByText(t(`positions.konto${name}`)).nextSibling?.textContent).toBe("—");
});
