import { readFileSync } from "node:fs";
import type { MenuItemConstructorOptions } from "electron";
import { expect, test, vi } from "vitest";
import { type MenuActions, menuTemplate } from "./menu-template";

type Item = MenuItemConstructorOptions;

const nothing = () => {};
const actions: MenuActions = {
  command: vi.fn(),
  openDocs: nothing,
  openLogs: nothing,
  openFeedback: nothing,
  openSupport: nothing,
  openAdmin: nothing,
  showAbout: nothing,
};
const flatten = (items: Item[]): Item[] =>
  items.flatMap((item) => [item, ...(Array.isArray(item.submenu) ? flatten(item.submenu) : [])]);

test("the menu contains no command twice, and no two commands share a key", () => {
  const items = flatten(menuTemplate((key) => key, actions, true));
  const ids = items.flatMap((item) => item.id ?? []);
  const accelerators = items.flatMap((item) => item.accelerator ?? []);
  expect(new Set(ids).size).toBe(ids.length);
  expect(new Set(accelerators).size).toBe(accelerators.length);
  expect(items.find((item) => item.id === "trade.closeAll")?.accelerator).toBeUndefined();
});

test("the menu uses exactly the texts that the page has for menus", () => {
  // This text isn't in the menu, but on a button of the About dialog.
  const keys = ["menu.helpNotices"];
  const t = (key: string) => keys[keys.push(key) - 1] ?? "";
  menuTemplate(t, actions, true, "darwin");
  const { menu } = JSON.parse(readFileSync("page/texts/de.json", "utf8"));
  expect([...new Set(keys)].sort()).toEqual(
    Object.keys(menu)
      .map((name) => `menu.${name}`)
      .sort(),
  );
});

test("the menu contains a command for every panel", () => {
  const ids = flatten(menuTemplate((key) => key, actions, false)).map(({ id }) => id);
  const rows = readFileSync("page/frame/panels.ts", "utf8").matchAll(/^ {4}menu: "(.+)"/gm);
  const named = [...rows].map(([, id]) => id);
  expect(named.length).toBeGreaterThan(20);
  expect(named.filter((id) => !ids.includes(id))).toEqual([]);
});

test("only macOS gets menus for the program, the windows and the clipboard", () => {
  expect(menuTemplate((key) => key, actions, false, "darwin")[0]?.role).toBe("appMenu");
  const roles = (platform: NodeJS.Platform) =>
    flatten(menuTemplate((key) => key, actions, false, platform)).flatMap(({ role }) => role ?? []);
  expect(roles("darwin")).toEqual(
    expect.arrayContaining(["hide", "close", "minimize", "cut", "copy", "paste", "selectAll"]),
  );
  expect(roles("win32")).not.toContain("paste");
});

test("an accelerator sends its own command, and labels keep their ampersands", () => {
  const items = flatten(
    menuTemplate((key) => (key === "menu.helpFeedback" ? "Feedback & Wünsche" : key), actions, false),
  );
  const h4 = items.find((item) => item.accelerator === "CmdOrCtrl+6");
  h4?.click?.({} as never, undefined, {} as never);
  expect(actions.command).toHaveBeenCalledWith("chart.tf.h4");
  const labels = items.map((item) => item.label);
  expect(labels).toContain("Feedback && Wünsche");
  expect(labels).not.toContain("menu.helpAdmin");
});
