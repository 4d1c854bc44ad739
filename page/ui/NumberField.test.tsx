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

it("keeps what is typed while it means the value, and shows how it was read afterwards", () => {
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
])("tells what %s is, and changes nothing about it", (text, why) => {
  render(<Lots />);
  type(text);
  fireEvent.blur(field());
  expect([field().value, field().getAttribute("aria-invalid")]).toEqual([text, "true"]);
  expect(screen.getByRole("alert").textContent).toBe(why.art);
  expect(changed).toHaveBeenLastCalledWith({ is: "fault", why });
});

it("steps by arrow keys, and never by the wheel, which scrolls the panel around it", () => {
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
])("without a step of its own %s becomes %s, and never a size or price many times as large", (from, to) => {
  render(<Lots step={undefined} max={undefined} />);
  type(from);
  fireEvent.keyDown(field(), { key: "ArrowUp" });
  expect(field().value).toBe(to);
});

it.each([
  ["80", "tooLarge", { max: 10 }],
  ["0,5", "whole", { decimals: 0 }],
  ["2 min", "unreadable", {}],
])("a setting that refuses %s keeps its old number, and says why until the field is used again", (text, why, rules) => {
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
