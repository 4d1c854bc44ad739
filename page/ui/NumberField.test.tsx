import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, it, vi } from "vitest";
import { NumberField, type NumberFieldProps } from "./NumberField";

afterEach(cleanup);

const changed = vi.fn();

function Lots(props: Partial<NumberFieldProps>) {
  const [value, setValue] = useState<string>("0.10");
  const change = (number: number | null, text: string) => {
    changed(number, text);
    setValue(text);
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
  expect(changed).toHaveBeenLastCalledWith(0.5, "0.50");
  fireEvent.blur(field());
  expect(field().value).toBe("0.50");
});

it("marks what is no number or out of range, and changes neither", () => {
  render(<Lots />);
  type("99");
  fireEvent.blur(field());
  expect([field().value, field().getAttribute("aria-invalid")]).toEqual(["99", "true"]);
  expect(changed).toHaveBeenLastCalledWith(99, "99");
  type("1x");
  fireEvent.blur(field());
  expect([field().value, field().getAttribute("aria-invalid")]).toEqual(["1x", "true"]);
  expect(changed).toHaveBeenLastCalledWith(null, "");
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
