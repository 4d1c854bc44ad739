import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createKeyFixture } from "../testing/bridge-keys";
import type { BridgeKeys } from "./bridge-key";

let fixture: ReturnType<typeof createKeyFixture>;
let keys: BridgeKeys;

/** Creates the keys of a new program run, and connects them to the manager as the main process does. */
function wire(): void {
  keys = fixture.createKeys();
  fixture.manager.onState = keys.noteState;
}
const signIn = (userId: string | null) => keys.noteAuthStatus({ authenticated: true, userId });
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "log").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  fixture = createKeyFixture();
  wire();
  fixture.manager.enter("running");
});
afterEach(() => {
  vi.useRealTimers();
  fixture.dispose();
});

test("a key is issued once and reused, also in the next run, but isn't sent again to a bridge that has it", async () => {
  signIn("anna");
  expect(await keys.handOver()).toEqual({ ok: true });
  expect(await keys.handOver()).toEqual({ ok: true, reused: true });
  wire();
  signIn("anna");
  expect(await keys.handOver()).toEqual({ ok: true, reused: true });
  expect(fixture.manager.log).toEqual(["key key-1", "key key-1"]);
  expect(fixture.files()).toEqual(["bridge-key.enc"]);
});

test("a user never gets the previous user's key, in this run or in the next", async () => {
  signIn("anna");
  await keys.handOver();
  // Anna's session expired, so there was no sign-out.
  signIn("ben");
  expect(await keys.handOver()).toEqual({ ok: true });
  wire();
  signIn("anna");
  expect(await keys.handOver()).toEqual({ ok: true });
  expect(fixture.manager.log).toEqual(["key key-1", "key key-2", "key key-3"]);
});

test("if the next user's first request for a key fails, the connection with the previous key doesn't end the retries", async () => {
  signIn("anna");
  await keys.handOver();
  report("connected");
  signIn("ben");
  fixture.server.answer = { status: 429, ok: false };
  expect(await keys.handOver()).toMatchObject({ reason: "rate_limit" });
  report("connected");
  fixture.server.answer = null;
  await wait(45_000);
  expect(fixture.manager.log).toEqual(["key key-1", "key key-3"]);
});

test("a user who signs in during another user's push gets a new key", async () => {
  signIn("anna");
  await keys.handOver();
  const former = keys.handOver();
  signIn("ben");
  const own = keys.handOver();
  expect([await former, await own]).toEqual([{ ok: true, reused: true }, { ok: true }]);
  expect(fixture.manager.log.at(-1)).toBe("key key-2");
});

test.each([false, true])(
  "a key without a known user is reused, and then belongs to the first known user (program restarted: %s)",
  async (isRestarted) => {
    signIn(null);
    await keys.handOver();
    signIn("anna");
    expect(await keys.handOver()).toMatchObject({ reused: true });
    if (isRestarted) wire();
    signIn("ben");
    expect(await keys.handOver()).toEqual({ ok: true });
  },
);

test.each([false, true])(
  "a key without a known user isn't used after a new sign-in (program restarted: %s)",
  async (isRestarted) => {
    signIn(null);
    await keys.handOver();
    if (isRestarted) wire();
    keys.noteSignIn();
    signIn("ben");
    expect(await keys.handOver()).toEqual({ ok: true });
    expect(fixture.manager.log).toEqual(["key key-1", "key key-2"]);
  },
);

test("a key that was issued while the server named its user isn't used for the next user", async () => {
  signIn(null);
  const first = keys.handOver();
  signIn("anna");
  await Promise.all([first, keys.handOver()]);
  signIn("ben");
  expect(await keys.handOver()).toEqual({ ok: true });
  expect(fixture.manager.log).toEqual(["key key-1", "key key-2"]);
});

test("simultaneous pushes share one request to the bridge", async () => {
  const results = await Promise.all([keys.handOver(), keys.handOver()]);
  expect(results).toEqual([{ ok: true }, { ok: true }]);
  expect(fixture.manager.log).toEqual(["key key-1"]);
});

test("a failed push keeps the issued key, and the retry sends the same key", async () => {
  fixture.manager.calling = async () => {
    throw new Error("RPC timeout: method=set_bridge_key");
  };
  expect(await keys.handOver()).toMatchObject({ ok: false, reason: "rpc_failed" });
  fixture.manager.calling = async () => ({});
  await wait(44_999);
  expect(fixture.manager.log).toHaveLength(1);
  await wait(1);
  expect(fixture.manager.log).toEqual(["key key-1", "key key-1"]);
  expect(fixture.reports).toEqual(["start key_push_failed", "retry ok"]);
  await wait(3_600_000);
  expect(fixture.server.issued).toBe(1);
});

test("the retry waits longer each time, and ends when the user must sign in first", async () => {
  fixture.server.answer = { status: 429, ok: false };
  await keys.handOver();
  for (const [delay, count] of [
    [45_000, 2],
    [90_000, 3],
    [180_000, 4],
    [300_000, 5],
    [300_000, 6],
  ] as const) {
    await wait(delay - 1);
    expect(fixture.server.issued).toBe(count - 1);
    await wait(1);
    expect(fixture.server.issued).toBe(count);
  }
  fixture.server.answer = { status: 401, ok: false };
  await wait(3_600_000);
  expect(fixture.server.issued).toBe(7);
});

test("a retry during which the bridge ends is the last retry", async () => {
  fixture.server.answer = { status: 429, ok: false };
  await keys.handOver();
  let release = () => {};
  fixture.server.hold = () =>
    new Promise((resolve) => {
      release = resolve;
    });
  await wait(45_000);
  fixture.manager.enter("crashed");
  release();
  await wait(3_600_000);
  expect(fixture.server.issued).toBe(2);
});

test.each([
  [
    { status: 0, ok: false, error: "net::ERR" },
    { reason: "fetch_failed", error: "net::ERR" },
  ],
  [{ status: 403, ok: false }, { reason: "csrf_blocked" }],
  [{ status: 429, ok: false }, { reason: "rate_limit" }],
  [
    { status: 503, ok: false },
    { reason: "server_error", status: 503 },
  ],
  [
    { status: 404, ok: false },
    { reason: "http_error", status: 404 },
  ],
  [
    { status: 403, ok: false, text: "<title>A firewall's page</title>" },
    { reason: "http_error", status: 403 },
  ],
  [{ status: 200, ok: true, data: { key: "x".repeat(15) } }, { reason: "no_key_from_server" }],
  [{ status: 200, ok: true, data: { key: `ü${"x".repeat(20)}` } }, { reason: "no_key_from_server" }],
])("the status contains the reason for the server's answer %j", async (answer, expected) => {
  fixture.server.answer = answer;
  expect(await keys.handOver()).toEqual({ ok: false, ...expected });
  expect(fixture.manager.log).toEqual([]);
});

test("a restarted bridge gets the same key without a request to the server", async () => {
  await keys.handOver();
  fixture.manager.enter("crashed");
  fixture.manager.enter("running");
  await wait(0);
  expect(fixture.manager.log).toEqual(["key key-1", "key key-1"]);
  expect(fixture.reports).toEqual(["start ok", "repush ok"]);
  expect(fixture.server.issued).toBe(1);
});

test("a bridge that crashed before it got a key gets a key after the restart", async () => {
  fixture.server.answer = { status: 500, ok: false };
  await keys.handOver();
  fixture.manager.enter("crashed");
  fixture.server.answer = null;
  fixture.manager.enter("running");
  await wait(0);
  expect(fixture.manager.log).toEqual(["key key-2"]);
});

const report = (state: string) => keys.noteStatus({ server: { state } });
const MINUTE = 60_000;
/** The number of times that the key was sent, without the first time. */
const pushes = () => fixture.manager.log.filter((entry) => entry.startsWith("key")).length - 1;

test("while the bridge server stays disconnected, the key is sent every five minutes, even after a single report", async () => {
  await keys.handOver();
  report("disconnected");
  await wait(89_999);
  expect(pushes()).toBe(0);
  await wait(1);
  expect(pushes()).toBe(1);
  expect(fixture.manager.log).toContain("choose server again");
  await wait(5 * MINUTE - 1);
  expect(pushes()).toBe(1);
  await wait(1);
  expect(pushes()).toBe(2);
  // A short connection doesn't make the next push earlier.
  report("connected");
  report("disconnected");
  await wait(2 * MINUTE);
  expect(pushes()).toBe(2);
  report("connected");
  await wait(60 * MINUTE);
  expect(pushes()).toBe(2);
  expect(fixture.server.issued).toBe(1);
});

test("while the bridge server is down, the key is neither sent nor reported as refused", async () => {
  fixture.server.isUp = false;
  await keys.handOver();
  report("disconnected");
  await wait(60 * MINUTE);
  expect(pushes()).toBe(0);
  expect(reason()).toBeNull();
  // The server may now be reachable at its second address only.
  fixture.server.isUp = true;
  await wait(5 * MINUTE);
  expect(pushes()).toBe(1);
});

const DAY = 24 * 60 * MINUTE;
const reason = () => fixture.status.getKeyStatus()?.reason ?? null;
/** Starts the program again with the same data folder. */
const startAnew = async () => {
  fixture.manager.enter("idle");
  wire();
  fixture.manager.enter("running");
  await keys.handOver();
};

test("a key that the server no longer accepts is reported after ten minutes, and replaced only when the user asks", async () => {
  await keys.handOver();
  report("connected");
  report("disconnected");
  await wait(11 * MINUTE);
  expect(reason()).toBeNull();
  await wait(MINUTE);
  expect(fixture.status.getKeyStatus()).toMatchObject({ reason: "key_refused", handlungNoetig: true });
  // A new key can make another computer's key invalid, so neither time nor a restart of the bridge requests a new key.
  fixture.manager.enter("crashed");
  fixture.manager.enter("running");
  await wait(DAY);
  expect(reason()).toBe("key_refused");
  expect(fixture.server.issued).toBe(1);

  fixture.server.answer = { status: 500, ok: false };
  expect(await keys.renewKey()).toMatchObject({ ok: false, reason: "server_error" });
  fixture.manager.enter("crashed");
  fixture.manager.enter("running");
  await wait(0);
  expect(fixture.manager.log.at(-1)).toBe("key key-1");
  expect(reason()).toBe("key_refused");

  fixture.server.answer = null;
  await Promise.all([keys.renewKey(), keys.renewKey()]);
  expect(await keys.renewKey()).toEqual({ ok: true });
  expect(fixture.server.issued).toBe(3);
  expect(fixture.manager.log.at(-1)).toBe("key key-3");
});

test("if a new key is refused, too, no further key is requested, not even after a restart", async () => {
  await keys.handOver();
  report("connected");
  await startAnew();
  report("disconnected");
  await wait(12 * MINUTE);
  await keys.renewKey();
  for (const _start of [1, 2]) {
    await wait(DAY);
    expect(reason()).toBe("key_blocked");
    await keys.renewKey();
    expect(fixture.server.issued).toBe(2);
    await startAnew();
    report("disconnected");
  }
  // The firewall finally allows the connection.
  report("connected");
  expect(reason()).toBeNull();
  report("disconnected");
  await wait(DAY);
  expect(reason()).toBe("key_refused");
});

test("a key counts as accepted even if the bridge connects before it has confirmed the key, in each run", async () => {
  const { manager } = fixture;
  manager.calling = async () => report("connected");
  await keys.handOver();
  manager.calling = async () => {};
  await startAnew();
  await wait(DAY);
  expect(reason()).toBe("key_refused");
});

test("no new key is requested if the server never accepted the first key", async () => {
  await keys.handOver();
  await startAnew();
  await wait(DAY);
  expect(reason()).toBe("key_never_accepted");
  await keys.renewKey();
  expect(fixture.server.issued).toBe(1);
});

test.each([
  [{ status: 504, ok: false }, 2],
  [{ status: 0, ok: false, error: "timeout" }, 2],
  [{ status: 200, ok: false, error: "response_error" }, 2],
  [{ status: 0, ok: false, error: "net::ERR_CONNECTION_RESET" }, 2],
  [{ status: 0, ok: false, error: "net::ERR_INTERNET_DISCONNECTED" }, Number.POSITIVE_INFINITY],
  [{ status: 429, ok: false }, Number.POSITIVE_INFINITY],
])("at most two keys are requested automatically if the answers may be lost: %j", async (answer, most) => {
  fixture.server.answer = answer;
  await keys.handOver();
  await wait(DAY);
  // Each new page and each restarted bridge asks for a key, too.
  await keys.handOver();
  fixture.manager.enter("crashed");
  fixture.manager.enter("running");
  await wait(DAY);
  if (most > 2) return expect(fixture.server.issued).toBeGreaterThan(100);
  expect(fixture.server.issued).toBe(most);
  expect(fixture.status.getKeyStatus()).toMatchObject({ reason: "key_unanswered", handlungNoetig: true });
  fixture.server.answer = null;
  expect(await keys.renewKey()).toEqual({ ok: true });
  expect(reason()).toBeNull();
});

test("after a short failure of the server, the key is requested again without the user", async () => {
  fixture.server.answer = { status: 503, ok: false };
  await keys.handOver();
  // The page has loaded, and asks for a key, too.
  expect(await keys.handOver()).toMatchObject({ reason: "server_error" });
  fixture.server.answer = null;
  await wait(45_000);
  expect(reason()).toBeNull();
});

test("without the system's encryption, the key is never written to the disk", async () => {
  fixture.encryption.available = false;
  await keys.handOver();
  expect(fixture.files()).toEqual([]);
  expect(await keys.handOver()).toMatchObject({ reused: true });
});

test("an unreadable key file is ignored, and a left-over temporary file is deleted", async () => {
  writeFileSync(join(fixture.folder, "bridge-key.enc"), "damaged");
  writeFileSync(join(fixture.folder, "bridge-key.enc.tmp"), "half");
  expect(await keys.handOver()).toEqual({ ok: true });
  expect(fixture.files()).toEqual(["bridge-key.enc"]);
  keys.forgetKey();
  expect(fixture.files()).toEqual([]);
});
