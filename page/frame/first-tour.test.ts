import { afterEach, expect, test, vi } from "vitest";
import { installHost, serverOf } from "../state/test-host";
import { openFirstTour } from "./first-tour";
import { ShellStore } from "./shell-store";

afterEach(() => document.body.replaceChildren());

test.each([
  ["opens", "", ["tour"]],
  ["doesn't cover a dialog that the user is filling in", '<div role="dialog"></div>', []],
])("when a slow server has answered, the first tour %s", async (_, page, open) => {
  const answered = vi.fn(() => ({ workspaces: [] }));
  installHost({ api: serverOf({ "/api/workspaces": answered }) });
  document.body.innerHTML = page;
  const end = openFirstTour();
  await vi.waitFor(() => expect(answered).toHaveBeenCalled());
  await new Promise((resolve) => setTimeout(resolve));
  expect(Object.keys(ShellStore.getState().dialogs)).toEqual(open);
  end();
});
