import { cleanup, render } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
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
