import { cleanup, fireEvent, render } from "@testing-library/react";
import { afterEach, expect, it } from "vitest";
import { OrderButton } from "./OrderButton";

afterEach(cleanup);

const PROPS = { variant: "buy", side: "Buy", price: "1.13", size: "0.10", onOrder: () => {} } as const;

it("a key can't press the button after a mouse press, even if an earlier key press sent no order", () => {
  const { getByRole, rerender } = render(<OrderButton {...PROPS} />);
  const button = getByRole("button");
  button.focus();
  fireEvent.click(button, { detail: 0 });
  fireEvent.click(button, { detail: 1 });
  rerender(<OrderButton {...PROPS} busy />);
  rerender(<OrderButton {...PROPS} />);
  expect(document.activeElement).toBe(document.body);
});

it("a key can't press the button after the user has pressed it, but moved away before releasing it", () => {
  const button = render(<OrderButton {...PROPS} />).getByRole("button");
  button.focus();
  fireEvent.mouseLeave(button, { buttons: 1 });
  expect(document.activeElement).toBe(document.body);
});
