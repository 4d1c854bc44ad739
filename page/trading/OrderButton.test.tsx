import { cleanup, fireEvent, render } from "@testing-library/react";
import { afterEach, expect, it } from "vitest";
import { guardPresses } from "../ui";
import { OrderButton } from "./OrderButton";

afterEach(cleanup);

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

it("gets the focus back after an order by a key, but not once the user has gone elsewhere", () => {
  const props = { variant: "buy", side: "Buy", price: "1.13", size: "0.10", onOrder: () => {} } as const;
  const page = (state: { busy?: boolean; disabled?: boolean }, isOpen = true) => (
    <>
      {isOpen && <button type="button">Show stops</button>}
      <OrderButton {...props} {...state} />
    </>
  );
  const { getByText, getByRole, rerender } = render(page({}));
  const button = getByRole("button", { name: /^Buy/ });
  const order = () => {
    button.focus();
    fireEvent.click(button, { detail: 0 });
    rerender(page({ busy: true }));
    button.blur();
  };
  order();
  rerender(page({}));
  expect(document.activeElement).toBe(button);

  // The ticket is empty after the order. The button that shows the stops again disappears when it is pressed.
  order();
  rerender(page({ disabled: true }));
  getByText("Show stops").focus();
  rerender(page({}, false));
  expect(document.activeElement).toBe(document.body);
});
