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
