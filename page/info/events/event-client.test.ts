import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FROM, TO } from "../../../standins/server/calendar/sample-windows";
import { installHost, later } from "../../state/test-host";

const fetch = vi.fn();
/** Loaded again for each test, because the module remembers until when it must not send requests. */
let client: typeof import("./event-client");

beforeEach(async () => {
  vi.useFakeTimers();
  vi.resetModules();
  installHost({ api: { fetch } });
  client = await import("./event-client");
});
afterEach(() => {
  vi.useRealTimers();
  fetch.mockReset();
});

const refused = (data: object) => ({ status: 429, ok: false, data });
const window = { von: FROM, bis: TO };

test.each([
  [{ resetSeconds: 30 }, 60],
  [{ resetSeconds: 120 }, 120],
  [{ resetSeconds: -5 }, 60],
  [{}, 60],
])("after the rate limit response %j, no calendar request is sent for %d s", async (data, seconds) => {
  fetch.mockResolvedValue(refused(data));
  const retryAt = Date.now() + seconds * 1000;
  const answer = { ok: false, reason: "rate_limited", retryAt };
  expect(await client.fetchCalendarWindow(window)).toEqual(answer);
  expect(await client.fetchNearDays()).toEqual(answer);
  expect(fetch).toHaveBeenCalledTimes(1);
  // News requests have their own rate limit.
  await client.fetchNewsWindow(1);
  await vi.advanceTimersByTimeAsync(seconds * 1000);
  await client.fetchCalendarWindow(window);
  expect(fetch).toHaveBeenCalledTimes(3);
});

test("a pause after a rate limit doesn't become longer when the computer's clock is set back", async () => {
  fetch.mockResolvedValue(refused({ resetSeconds: 120 }));
  await client.fetchCalendarWindow(window);
  await client.fetchNewsWindow(1);
  const now = Date.now() - 3_600_000;
  vi.setSystemTime(now);
  expect(await client.fetchCalendarWindow(window)).toMatchObject({ retryAt: now + 120_000 });
  await vi.advanceTimersByTimeAsync(120_000);
  await client.fetchCalendarWindow(window);
  await client.fetchNewsWindow(1);
  expect(fetch).toHaveBeenCalledTimes(4);
});

test("a rate limit for the news applies even if the caller has aborted the request", async () => {
  const answer = later<unknown>();
  fetch.mockReturnValue(answer.promise);
  const abort = new AbortController();
  const asked = client.fetchNewsWindow(7, abort.signal);
  abort.abort();
  expect(await asked).toEqual({ ok: false, reason: "aborted" });
  answer.settle(refused({ resetSeconds: 600 }));
  await vi.advanceTimersByTimeAsync(0);
  expect(await client.fetchNewsWindow(7)).toMatchObject({ reason: "rate_limited" });
  expect(fetch).toHaveBeenCalledTimes(1);
});

test("a request without a response fails as offline, but later if it asks for an explanation", async () => {
  fetch.mockReturnValue(new Promise(() => {}));
  const outcomes: string[] = [];
  const note = (name: string) => (result: { ok: boolean }) => outcomes.push(`${name} ${JSON.stringify(result)}`);
  void client.fetchCalendarWindow(window).then(note("calendar"));
  void client.fetchNewsWindow(1).then(note("news"));
  void client.fetchEventExplanation({ zeitUtc: FROM }).then(note("explanation"));
  const offline = '{"ok":false,"reason":"offline"}';
  await vi.advanceTimersByTimeAsync(15_000);
  expect(outcomes).toEqual([`calendar ${offline}`, `news ${offline}`]);
  await vi.advanceTimersByTimeAsync(85_000);
  expect(outcomes[2]).toBe(`explanation ${offline}`);
  expect(fetch.mock.calls[2]?.[0].url).toMatch(
    /\?von=2026-09-15T23%3A59%3A59\.999Z&bis=2026-09-16T00%3A00%3A00\.001Z&schicht=kalender&limit=5000&vertrag=2\.3&erklaerung=1$/,
  );
});

test("an invalid period isn't requested, and an invalid or forbidden response returns its reason", async () => {
  const invalid = { ok: false, reason: "invalid" };
  for (const days of [0, 91]) {
    expect(await client.fetchEventDays("2026-09-16", days)).toEqual(invalid);
    expect(await client.fetchNewsWindow(days)).toEqual(invalid);
  }
  expect(fetch).not.toHaveBeenCalled();
  fetch.mockResolvedValueOnce({ status: 200, ok: true, data: "<html>" }).mockResolvedValue({ status: 403, ok: false });
  expect(await client.fetchCalendarWindow(window)).toEqual(invalid);
  expect(await client.fetchCalendarWindow(window)).toEqual({ ok: false, reason: "auth" });
});
