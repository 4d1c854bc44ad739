import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, it } from "vitest";
import { currentLanguage, detectBrowserLanguage, menuTexts, setLanguage, TRANSLATION_RESOURCES, t, useT } from ".";

type Tree = { [key: string]: Tree | string };

const leaves = (tree: Tree, path = ""): [string, string][] =>
  Object.entries(tree).flatMap(([key, value]) =>
    typeof value === "string" ? [[path + key, value] as [string, string]] : leaves(value, `${path}${key}.`),
  );

const placeholders = (language: keyof typeof TRANSLATION_RESOURCES) =>
  Object.fromEntries(
    leaves(TRANSLATION_RESOURCES[language].translation as unknown as Tree).map(([key, text]) => [
      key,
      (text.match(/{{.*?}}/g) ?? []).sort(),
    ]),
  );

beforeEach(() => setLanguage("de"));
afterEach(cleanup);

it("holds the same keys with the same placeholders in every language", () => {
  const german = placeholders("de");
  for (const language of ["en", "fr", "it", "es"] as const) expect(placeholders(language)).toEqual(german);
});

it.each([
  ["a plain text", "common.cancel", undefined, "Abbrechen"],
  ["an element of a list", "panelHelp.chart.sections.1.heading", undefined, expect.stringMatching(/^(?!panelHelp)/)],
  ["the default for a missing key", "account.bucket_xyz", "xyz", "xyz"],
  ["an empty default", "panelHelp.chart.sections.3.heading", { defaultValue: "" }, ""],
  ["a default with values", "no.such", { defaultValue: "{{a}} of {{b}}", a: 1, b: 0 }, "1 of 0"],
  ["the key without a default", "no.such: key", undefined, "no.such: key"],
  ["the default for a group", "status.key", "?", "?"],
  [
    "a value as given",
    "no.such",
    { defaultValue: "<{{a}}|{{b}}>", a: "$10.00M $& $1 {{b}} $t(app.title)", b: "<&>/" },
    "<$10.00M $& $1 {{b}} $t(app.title)|<&>/>",
  ],
  [
    "a count as a plain value",
    "no.such",
    { defaultValue: "{{count}} {{context}}", count: 1, context: "male" },
    "1 male",
  ],
])("looks up %s", (_, key, values, text) => {
  expect(t(key, values)).toEqual(text);
});

it("shows German for a language without a dictionary", () => {
  setLanguage("en");
  expect(t("common.cancel")).toBe("Cancel");
  setLanguage("pt");
  expect([t("common.cancel"), currentLanguage()]).toEqual(["Abbrechen", "de"]);
});

it("switches mounted views and the labels of the native menu", () => {
  const View = () => <p>{useT()("common.cancel")}</p>;
  render(<View />);
  expect(menuTexts()["menu.file"]).toBe("Datei");
  act(() => setLanguage("en"));
  expect(screen.getByText("Cancel")).toBeTruthy();
  expect(menuTexts()["menu.file"]).toBe("File");
});

it.each([
  ["de-CH", "de"],
  ["EN-us", "en"],
  ["pt-BR", "en"],
  ["", "en"],
])("takes %j of the browser for %s", (reported, language) => expect(detectBrowserLanguage(reported)).toBe(language));
