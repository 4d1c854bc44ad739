import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { PriceLine } from "../../chart/price-line";
import { t } from "../../texts";
import { guardPresses } from "../../ui";
import { WaitingLevels } from "./WaitingLevels";

afterEach(cleanup);

test("a second press deletes a stop, and doesn't delete the next stop that moves to the same place", () => {
  guardPresses(() => "");
  const deleted: string[] = [];
  const stop = (id: string): PriceLine => ({
    id,
    price: 1,
    kind: "sl",
    source: "position",
    draggable: false,
    onRemove: () => deleted.push(id),
    confirmRemove: true,
  });
  const { rerender } = render(<WaitingLevels levels={["first", "second"].map(stop)} />);
  const pressFirst = (detail = 1) => fireEvent.click(screen.getAllByRole("button")[0] as HTMLElement, { detail });
  pressFirst();
  pressFirst(2);
  expect(deleted).toEqual([]);
  screen.getByRole("button", { name: t("chart.deleteConfirm") });
  // The user keeps pressing: the second click was refused, and the third one answers the question.
  pressFirst(3);
  expect(deleted).toEqual(["first"]);
  rerender(<WaitingLevels levels={[stop("second")]} />);
  pressFirst();
  expect(deleted).toEqual(["first"]);
});
