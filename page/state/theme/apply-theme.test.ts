import { beforeEach, expect, it, vi } from "vitest";
import { applyTheme } from "./apply-theme";
import { chartColours, isValidThemeValue } from "./theme-colors";
import { DARK_THEME, LIGHT_THEME } from "./theme-palettes";

const root = document.documentElement;

beforeEach(() => {
  vi.stubGlobal("CSS", undefined);
  applyTheme("dark", DARK_THEME);
});

it("custom colours are set as CSS variables, and a built-in theme removes all of them", () => {
  applyTheme("custom", { ...LIGHT_THEME, bgBase: "#fedcba", accent: "#abc" });
  expect([...root.classList]).toEqual(["light", "theme-custom"]);
  expect(root.style.getPropertyValue("--c-bg-base")).toBe("#fedcba");
  expect(root.style.getPropertyValue("--c-violet-600-rgb")).toBe("170 187 204");
  expect(root.style.getPropertyValue("--c-border-subtle")).toBe("rgba(0,0,0,0.06)");

  applyTheme("dark", DARK_THEME);
  expect([...root.classList]).toEqual(["dark"]);
  expect(root.style.length).toBe(0);
});

it("colours that the user is still typing are ignored", () => {
  const typed = { ...LIGHT_THEME, bgBase: "#0b0e1", chartBg: "rgb(", bullColor: "#123456" };
  applyTheme("custom", { ...typed, accent: "#abc" });
  applyTheme("custom", { ...typed, accent: "rgba(1,2,3,1)" });
  expect(root.style.getPropertyValue("--c-bg-base")).toBe(LIGHT_THEME.bgBase);
  expect(root.style.getPropertyValue("--c-violet-500-rgb")).toBe("170 187 204");
  expect(chartColours("custom", typed)).toMatchObject({ background: LIGHT_THEME.chartBg, bull: "#123456" });
  expect(chartColours("no such theme", typed).background).toBe(DARK_THEME.chartBg);
});

it.each([
  ["accent", "#fff", true],
  ["accent", "rgb(1,2,3)", false],
  ["bgBase", " rgb(1,2,3) ", true],
  ["bgBase", "inherit", false],
  ["bgBase", "oklch(0.5 0.2 20)", false],
  ["bgBase", `#fff${" ".repeat(70)}`, true],
  ["bgBase", `rgb(1,2,${"3".repeat(60)})`, false],
  ["bgBase", 7, false],
])("isValidThemeValue(%j, %j) is %j", (key, value, valid) => {
  vi.stubGlobal("CSS", { supports: () => true });
  expect(isValidThemeValue(key, value)).toBe(valid);
});
