import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { Button } from "./Button";
import { Popover } from "./Popover";

test("a popover that opens doesn't focus a button that sends an order", () => {
  render(
    <Popover label="More" trigger={<button type="button">…</button>}>
      <Button variant="buy">Buy</Button>
    </Popover>,
  );
  fireEvent.click(screen.getByText("…"));
  expect(document.activeElement).toBe(screen.getByRole("dialog"));
});
