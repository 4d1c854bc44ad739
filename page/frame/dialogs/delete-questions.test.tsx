import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { SettingsStore } from "../../state/settings-store";
import { SavedLayoutsStore, symbolSnapshot } from "../workspace/saved-layouts-store";
import { SavedLayoutsDialog } from "./SavedLayoutsDialog";
import { ThemeEditor } from "./ThemeEditor";

const NAMES = ["Morning", "News days", "Weekend"];

afterEach(cleanup);

test.each([
  {
    what: "layout",
    save: (name: string) =>
      SavedLayoutsStore.getState().save({
        name,
        dockModel: {},
        includesSymbols: false,
        symbolSnapshot: symbolSnapshot(false),
      }),
    view: <SavedLayoutsDialog open view="manage" onClose={() => {}} />,
    left: () => SavedLayoutsStore.getState().layouts,
  },
  {
    what: "theme",
    save: (name: string) => SettingsStore.getState().saveCustomTheme(name),
    view: <ThemeEditor />,
    left: () => SettingsStore.getState().savedThemes,
  },
])("before a saved $what is deleted, the question names it", ({ save, view, left }) => {
  for (const name of NAMES) save(name);
  render(view);
  fireEvent.click(screen.getAllByRole("button", { name: "Löschen" })[1] as HTMLElement);
  expect(screen.getByRole("alertdialog").textContent).toContain("News days");
  fireEvent.click(screen.getAllByRole("button", { name: "Löschen" }).at(-1) as HTMLElement);
  expect(left().map(({ name }) => name)).toEqual(["Morning", "Weekend"]);
});
