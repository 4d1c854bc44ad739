import { fireEvent, render } from "@testing-library/react";
import { expect, it } from "vitest";
import { guardPresses } from "../ui";
import { OrderButton } from "./OrderButton";

it("a key can't press the button after a mouse press, even if an earlier key press sent no order", () => {
  guardPresses(() => "");
  const props = { variant: "buy", side: "Buy", price: "1.13", size: "0.10", onOrder: () => {} } as const;
  const { getByRole, rerender } = render(<OrderButton {...props} />);
  const button = getByRole("button");
  button.focus();
  fireEvent.click(button, { detail: 0 });
  fireEvent.mouseDown(button);
  fireEvent.click(button, { detail: 1 });
  rerender(<OrderButton {...props} busy />);
  rerender(<OrderButton {...props} />);
  expect(document.activeElement).toBe(document.body);
});
