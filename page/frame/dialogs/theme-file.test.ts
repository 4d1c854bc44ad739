import { expect, test } from "vitest";
import { DARK_THEME } from "../../state/theme/theme-palettes";
import { readThemeFile, THEME_FILE_MAX_BYTES } from "./theme-file";

const file = (content: unknown) =>
  new File([typeof content === "string" ? content : JSON.stringify(content)], "theme.json");

test("valid colours are imported, and all others keep their current value", async () => {
  const theme = await readThemeFile(
    file({ base: "light", accent: "rgb(1,2,3)", bgBase: " #fff ", border: "x".repeat(65), unknown: "#000" }),
    DARK_THEME,
  );
  expect(theme).toEqual({ ...DARK_THEME, base: "light", bgBase: "#fff" });
});

test.each([
  ["a file without JSON", "{"],
  ["a file without a record", "[]"],
  ["a file with an unknown base theme", { base: "blue" }],
  ["a file that is too large", `{"base":"dark","x":"${"x".repeat(THEME_FILE_MAX_BYTES)}"}`],
])("%s is rejected", async (_case, content) => {
  expect(await readThemeFile(file(content), DARK_THEME)).toBeNull();
});
