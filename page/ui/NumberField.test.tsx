import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, it, vi } from "vitest";
import { NumberField, type NumberFieldProps } from "./NumberField";
import type { Typed } from "./typed";

afterEach(cleanup);

const changed = vi.fn();

function Lots(props: Partial<NumberFieldProps>) {
  const [value, setValue] = useState<string>("0.10");
  const change = (typed: Typed) => {
    changed(typed);
    setValue(typed.is === "number" ? typed.text : typed.is === "fault" ? typed.why.typed : "");
  };
  return <NumberField label="Lots" min={0.01} max={5} step={0.01} {...props} value={value} onChange={change} />;
}

const field = () => screen.getByLabelText<HTMLInputElement>("Lots");
const type = (value: string) => fireEvent.change(field(), { target: { value } });

it("the typed text stays while the user types, and then becomes the number in its usual form", () => {
  render(<Lots />);
  type("0,");
  type("0,50");
  expect(field().value).toBe("0,50");
  expect(changed).toHaveBeenLastCalledWith({ is: "number", value: 0.5, text: "0.50" });
  fireEvent.blur(field());
  expect(field().value).toBe("0.50");
});

it.each([
  ["99", { art: "tooLarge", typed: "99", limit: "5" }],
  ["1x", { art: "unreadable", typed: "1x" }],
])("the invalid text %s stays in the field, and the field says what is wrong", (text, why) => {
  render(<Lots />);
  type(text);
  fireEvent.blur(field());
  expect([field().value, field().getAttribute("aria-invalid")]).toEqual([text, "true"]);
  expect(screen.getByRole("alert").textContent).toBe(why.art);
  expect(changed).toHaveBeenLastCalledWith({ is: "fault", why });
});

it("a screen reader can read why a text is refused, also without a visible label and message", () => {
  render(<Lots hideLabel />);
  type("1x");
  expect(field().getAttribute("aria-description")).toBe("unreadable");
});

it("the arrow keys change the number, but the mouse wheel only scrolls the panel", () => {
  render(<Lots />);
  fireEvent.keyDown(field(), { key: "ArrowUp", shiftKey: true });
  expect(field().value).toBe("0.20");
  field().focus();
  // Not prevented: it goes on to the panel.
  expect(fireEvent.wheel(field(), { deltaY: 100 })).toBe(true);
  expect(field().value).toBe("0.20");
});

it.each([
  ["0.05", "0.06"],
  ["1.13000", "1.13001"],
  ["25", "26"],
])("if the field has no step, an arrow key changes the last decimal: %s becomes %s", (from, to) => {
  render(<Lots step={undefined} max={undefined} />);
  type(from);
  fireEvent.keyDown(field(), { key: "ArrowUp" });
  expect(field().value).toBe(to);
});

it.each([
  ["80", "tooLarge", { max: 10 }],
  ["0,5", "whole", { decimals: 0 }],
  ["2 min", "unreadable", {}],
])("a setting that refuses %s keeps its old number, and shows the reason until the next change", (text, why, rules) => {
  function Setting() {
    const [value, setValue] = useState<number | null>(7);
    return (
      <NumberField
        label="Lots"
        {...rules}
        value={value}
        onChange={(typed) => typed.is === "number" && setValue(typed.value)}
      />
    );
  }
  render(<Setting />);
  const said = () => screen.queryByRole("alert")?.textContent;
  for (let length = 1; length <= text.length; length++) type(text.slice(0, length));
  expect([field().value, said()]).toEqual([text, why]);
  fireEvent.blur(field());
  expect([field().value, said()]).toEqual(["7", why]);
  // A step is a number of its own, and no beginning of a text.
  fireEvent.keyDown(field(), { key: "ArrowUp" });
  type("8x");
  fireEvent.blur(field());
  expect(field().value).toBe("8");
  fireEvent.blur(field());
  expect(said()).toBeUndefined();
});

it.each([
  ["the empty space before the number", "0.10", 0],
  ["the number", "", 3],
])("a click into %s selects %j, also if the number was selected before", (_, selected, at) => {
  render(<Lots />);
  field().select();
  fireEvent.mouseDown(field());
  // The browser moves the cursor at once, but after a press on selected text only after the click.
  const isLate = field().selectionStart !== field().selectionEnd;
  if (!isLate) field().setSelectionRange(at, at);
  fireEvent.click(field());
  if (isLate) field().setSelectionRange(at, at);
  const { value, selectionStart, selectionEnd } = field();
  expect(value.slice(selectionStart ?? 0, selectionEnd ?? 0)).toBe(selected);
});

it("a step from a refused text that is refused, too, doesn't change a setting", () => {
  const kept: number[] = [];
  function Setting() {
    const [value, setValue] = useState(60);
    return (
      <NumberField
        label="Lots"
        decimals={0}
        value={value}
        onChange={(typed) => {
          if (typed.is !== "number") return;
          kept.push(typed.value);
          setValue(typed.value);
        }}
      />
    );
  }
  render(<Setting />);
  type("2.5");
  fireEvent.keyDown(field(), { key: "ArrowUp" });
  expect(kept.at(-1)).toBe(60);
  fireEvent.blur(field());
  expect(field().value).toBe("60");
});
