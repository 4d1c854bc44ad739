import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { currentLanguage, detectBrowserLanguage, menuTexts, SUPPORTED_LANGUAGES, setLanguage, t, useT } from ".";
import de from "./de.json";
import { formatClockTime, formatDateTime, formatTimeOfDay } from "./times";

type Tree = { [key: string]: Tree | string };

const leaves = (tree: Tree, path = ""): [string, string][] =>
  Object.entries(tree).flatMap(([key, value]) =>
    typeof value === "string" ? [[path + key, value] as [string, string]] : leaves(value, `${path}${key}.`),
  );

const placeholders = (dictionary: object) =>
  Object.fromEntries(leaves(dictionary as Tree).map(([key, text]) => [key, (text.match(/{{.*?}}/g) ?? []).sort()]));

beforeEach(() => setLanguage("de"));
afterEach(cleanup);

test.each(SUPPORTED_LANGUAGES)("%s has the same keys as German, with the same placeholders", async (language) => {
  const { default: dictionary } = await import(`../texts/${language}.json`);
  expect(placeholders(dictionary)).toEqual(placeholders(de));
});

test.each([
  ["a plain text", "common.cancel", undefined, "Abbrechen"],
  ["an element of a list", "panelHelp.chart.sections.1.heading", undefined, expect.stringMatching(/^(?!panelHelp)/)],
  ["the default for a missing key", "account.bucket_xyz", "xyz", "xyz"],
  ["an empty default", "panelHelp.chart.sections.3.heading", { defaultValue: "" }, ""],
  ["a default with values", "no.such", { defaultValue: "{{a}} of {{b}}", a: 1, b: 0 }, "1 of 0"],
  ["the key if there is no default", "no.such: key", undefined, "no.such: key"],
  ["the default for a group", "status.key", "?", "?"],
  [
    "a value with special characters unchanged",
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
])("`t` returns %s", (_, key, values, text) => {
  expect(t(key, values)).toEqual(text);
});

test("a mistyped key doesn't compile", () => {
  const part: string = "cancel";
  // @ts-expect-error
  expect(t("common.cancell")).toBe("common.cancell");
  // @ts-expect-error
  expect(t(`comon.${part}`)).toBe("comon.cancel");
  expect(t(`common.${part}`)).toBe("Abbrechen");
});

test("German is used for a language without a dictionary", async () => {
  await setLanguage("en");
  expect(t("common.cancel")).toBe("Cancel");
  await setLanguage("pt");
  expect([t("common.cancel"), currentLanguage()]).toEqual(["Abbrechen", "de"]);
  // The last choice counts, even if the dictionary of an earlier choice arrives later.
  const french = setLanguage("fr");
  await setLanguage("de");
  await french;
  expect(currentLanguage()).toBe("de");
});

test("in every language, dates have the day before the month, and times have hours up to 24", async () => {
  const evening = new Date(2026, 8, 12, 18, 30).getTime();
  const today = new Date(2026, 8, 13).getTime();
  for (const language of SUPPORTED_LANGUAGES) {
    await setLanguage(language);
    expect(formatDateTime(evening)).toMatch(/^12.09.26\D+18:30$/);
    // Without the date, a time of yesterday would look like a time of today.
    expect(formatTimeOfDay(evening, today)).toMatch(/^12\D0?9\D+18:30$/);
    expect(formatTimeOfDay(evening, new Date(2026, 8, 12).getTime())).toBe("18:30");
    expect(formatClockTime(evening, today)).toMatch(/^12\D0?9\D+18:30:00$/);
  }
});

test("a new language changes mounted views and the labels of the native menu", async () => {
  const View = () => <p>{useT()("common.cancel")}</p>;
  render(<View />);
  expect(menuTexts()["menu.file"]).toBe("Datei");
  await act(() => setLanguage("en"));
  expect(screen.getByText("Cancel")).toBeTruthy();
  expect(menuTexts()["menu.file"]).toBe("File");
});

test.each([
  ["de-CH", "de"],
  ["EN-us", "en"],
  ["pt-BR", "en"],
  ["", "en"],
])("the browser's language %j selects %s", (reported, language) =>
  expect(detectBrowserLanguage(reported)).toBe(language),
);

test("times follow a change of the computer's time zone", () => {
  const zone = vi.spyOn(Date.prototype, "getTimezoneOffset").mockReturnValue(-60);
  const written = () => formatDateTime(Date.UTC(2026, 2, 4, 18, 30));
  expect(written()).toContain("19:30");
  zone.mockReturnValue(-540);
  expect(written()).toContain("05");
  expect(written()).toContain("03:30");
});
