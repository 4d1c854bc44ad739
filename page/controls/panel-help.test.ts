import { expect, test } from "vitest";
import { t } from "../texts";
import { PANEL_HELP_FALLBACK, readHelpSections, resolvePanelHelp } from "./panel-help";

test("a panel's help comes from the dictionary, or from the built-in texts if the dictionary has none", () => {
  const chart = resolvePanelHelp(t, "chart");
  expect(chart.sections.map((section) => section.items.length)).toEqual([3, 3, 3]);
  expect(resolvePanelHelp(t, "dom")).toEqual(PANEL_HELP_FALLBACK.get("dom"));
  expect(resolvePanelHelp(t, "nobody")).toEqual({ title: "nobody", intro: "", sections: [] });
});

test("a heading without items is left out, but the sections after it are still read", () => {
  const texts: Record<string, string> = {
    "x.sections.0.heading": "A",
    "x.sections.1.heading": "B",
    "x.sections.1.items.0": "b",
  };
  const lookup = (key: string, fallback?: unknown) => texts[key] ?? String(fallback);
  expect(readHelpSections(lookup, "x", [])).toEqual([{ heading: "B", items: ["b"] }]);
});
