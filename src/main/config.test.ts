import { afterEach, expect, test, vi } from "vitest";
import { updateFeeds, validAppUrl } from "./config";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.resetModules();
});

const DEFAULT = "https://kestrova.test";

test.each([
  ["https://app.brantel.test/", "https://app.brantel.test"],
  ["https://app.brantel.test:443", "https://app.brantel.test"],
  ["https://app.brantel.test:8443", DEFAULT],
  ["https://app.brantel.test/path", DEFAULT],
  ["https://app.brantel.test/?q", DEFAULT],
  ["https://user@app.brantel.test", DEFAULT],
  ["http://app.brantel.test", DEFAULT],
  ["https://evil.test", DEFAULT],
  ["https://brantel.test.evil.test", DEFAULT],
  ["nonsense", DEFAULT],
  ["", DEFAULT],
])("the server's origin from %s", (override, origin) => {
  expect(validAppUrl(override)).toBe(origin);
});

const FALLBACK = "https://updates.brantel.test/";

test.each([
  ["https://updates.kestrova.test/beta", ["https://updates.kestrova.test/beta/", FALLBACK]],
  [FALLBACK, [FALLBACK]],
  ["https://evil.test/", [FALLBACK]],
  ["http://updates.kestrova.test/", [FALLBACK]],
])("the update feeds from %s", (main, feeds) => {
  expect(updateFeeds(main)).toEqual(feeds);
});

test("no environment variable turns a packaged build into a development build", async () => {
  vi.stubEnv("BRANTEL_DEV", "1");
  vi.resetModules();
  expect((await import("./config")).IS_DEV).toBe(true);
  vi.resetModules();
  Object.assign((await import("electron")).app, { isPackaged: true });
  expect((await import("./config")).IS_DEV).toBe(false);
});
