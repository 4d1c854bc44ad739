/*
 * Tests the rules for where a page may navigate, which new windows go to the system's browser, and
 * whether a page can block closing. The first two are checked by address alone, the last with an
 * event emitter as the page's contents.
 */
import { EventEmitter } from "node:events";
import type { WebContents } from "electron";
import { expect, test, vi } from "vitest";
import { PAGE_URL } from "../config";
import { applyContentsHardening, judgeNavigation, opensOutside } from "./security";

// A host that merely ends in the same letters as an allowed one must not be allowed. An unknown
// site is passed outside only with `https`, and refused with `http`.
test.each([
  [PAGE_URL, "allow"],
  [`${PAGE_URL}?a#b`, "allow"],
  ["file:///etc/passwd", "refuse"],
  [new URL("assets/index.js", PAGE_URL).href, "refuse"],
  ["https://deep.sub.brantel.test/x", "allow"],
  ["http://bridge.kestrova.test/", "allow"],
  ["https://deep.kestrova.test/", "outside"],
  ["https://accounts.google.com/o", "allow"],
  ["https://notbrantel.test/", "outside"],
  ["http://elsewhere.test/", "refuse"],
  ["mailto:support@kestrova.test", "refuse"],
  ["javascript:alert(1)", "refuse"],
  ["nonsense", "refuse"],
])("navigation to %s: %s", (address, verdict) => {
  expect(judgeNavigation(address)).toBe(verdict);
});

test("a new window opens only other sites, and only in the system's browser", () => {
  const opened = ["https://elsewhere.test/", "http://elsewhere.test/", "https://app.brantel.test/", PAGE_URL].filter(
    opensOutside,
  );
  expect(opened).toEqual(["https://elsewhere.test/"]);
});

test("no page can keep its window from closing", () => {
  const contents = Object.assign(new EventEmitter(), { setWindowOpenHandler: () => {} });
  applyContentsHardening(contents as unknown as WebContents);
  const preventDefault = vi.fn();
  contents.emit("will-prevent-unload", { preventDefault });
  // For this Electron event, `preventDefault` overrides the page's objection, so the window
  // closes.
  expect(preventDefault).toHaveBeenCalledOnce();
});
