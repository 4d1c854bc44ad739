/*
 * Tests `capture` with a fake window whose images have a chosen width and PNG size. This makes
 * both the size limit and the scaling predictable without a real page.
 */
import type { BrowserWindow } from "electron";
import { expect, test, vi } from "vitest";
import { capture } from "./screenshot";

/** Creates a window whose screenshots have `bytesPerColumn` bytes for each pixel of their width. */
function windowWith(width: number, bytesPerColumn: number) {
  // Resizing returns another such image, so the byte count shrinks in proportion to the width.
  const image = (columns: number) => ({
    getSize: () => ({ width: columns, height: 100 }),
    toPNG: () => Buffer.alloc(columns * bytesPerColumn),
    resize: ({ width }: { width: number }) => image(width),
  });
  const capturePage = vi.fn(async (_rect: unknown) => image(width));
  return {
    capturePage,
    window: { isDestroyed: () => false, webContents: { capturePage } } as unknown as BrowserWindow,
  };
}

// The sides are just outside the range of 50 to 8000. A missing rectangle counts as one with sides
// of 0.
test.each([
  [{ x: 0, y: 0, width: 49, height: 50 }, "ausschnitt"],
  [{ x: 0, y: 0, width: 50, height: 8001 }, "ausschnitt"],
  [undefined, "ausschnitt"],
])("a screenshot of the rectangle %o is rejected", async (rect, error) => {
  expect(await capture(windowWith(50, 1).window, rect)).toEqual({ error });
});

test("a screenshot contains whole pixels inside the page", async () => {
  const { window, capturePage } = windowWith(60, 1);
  // The reported size is that of the image, not of the rectangle, hence 60 and not 50.
  expect(await capture(window, { x: -3, y: 7.9, width: 50.9, height: 50 })).toMatchObject({ breite: 60, hoehe: 100 });
  expect(capturePage).toHaveBeenCalledWith({ x: 0, y: 7, width: 50, height: 50 });
});

test("a wide screenshot that is too large is scaled, and others that are too large are rejected", async () => {
  const rect = { x: 0, y: 0, width: 1000, height: 100 };
  // 3200 × 800 is 2,560,000 bytes, and after scaling 1600 × 800 is 1,280,000, which is below the
  // limit of 1,400,000. With 900 bytes per column, even 1600 columns make 1,440,000.
  expect(await capture(windowWith(3200, 800).window, rect)).toMatchObject({ breite: 1600 });
  expect(await capture(windowWith(3200, 900).window, rect)).toEqual({ error: "zu_gross" });
  expect(await capture(windowWith(1600, 900).window, rect)).toEqual({ error: "zu_gross" });
  expect(await capture(null, rect)).toEqual({ error: "kein_fenster" });
});
