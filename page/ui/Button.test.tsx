import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { Button } from "./Button";

test("a red button can carry an id, so that another button with the same label isn't taken for it", () => {
  render(
    <>
      <Button variant="danger">Close</Button>
      <Button variant="danger" data-money="order-7">
        Close
      </Button>
    </>,
  );
  expect(screen.getAllByRole("button").map(({ dataset }) => dataset.money)).toEqual(["", "order-7"]);
});

test("a screen reader can read why a button is disabled", () => {
  render(
    <Button disabled title="Choose a size first">
      Buy
    </Button>,
  );
  expect(screen.getByRole("button", { name: "Buy" }).getAttribute("aria-description")).toBe("Choose a size first");
});
