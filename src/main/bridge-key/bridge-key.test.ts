import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createKeyFixture } from "../testing/bridge-keys";
import type { BridgeKeys } from "./bridge-key";

let fixture: ReturnType<typeof createKeyFixture>;
let keys: BridgeKeys;

/** As the host wires the manager's states. */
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

test("a key is issued once and then reused, also by the next run; a bridge that has it is left alone", async () => {
  signIn("anna");
  expect(await keys.handOver()).toEqual({ ok: true });
  expect(await keys.handOver()).toEqual({ ok: true, reused: true });
  wire();
  signIn("anna");
  expect(await keys.handOver()).toEqual({ ok: true, reused: true });
  expect(fixture.manager.log).toEqual(["key key-1", "key key-1"]);
  expect(fixture.files()).toEqual(["bridge-key.enc"]);
});

test("another user never gets the former one's key, in this run or the next", async () => {
  signIn("anna");
  await keys.handOver();
  // Anna's session ran out: nobody signed out.
  signIn("ben");
  expect(await keys.handOver()).toEqual({ ok: true });
  wire();
  signIn("anna");
  expect(await keys.handOver()).toEqual({ ok: true });
  expect(fixture.manager.log).toEqual(["key key-1", "key key-2", "key key-3"]);
});

test("a user who signs in during another's push gets a push of his own", async () => {
  signIn("anna");
  await keys.handOver();
  const former = keys.handOver();
  signIn("ben");
  const own = keys.handOver();
  expect([await former, await own]).toEqual([{ ok: true, reused: true }, { ok: true }]);
  expect(fixture.manager.log.at(-1)).toBe("key key-2");
});

test("a key without a known user is reused, and from then on belongs to the user who is known", async () => {
  signIn(null);
  await keys.handOver();
  signIn("anna");
  expect(await keys.handOver()).toMatchObject({ reused: true });
  wire();
  signIn("ben");
  expect(await keys.handOver()).toEqual({ ok: true });
});

test("pushes that meet share one request to the bridge", async () => {
  const results = await Promise.all([keys.handOver(), keys.handOver()]);
  expect(results).toEqual([{ ok: true }, { ok: true }]);
  expect(fixture.manager.log).toEqual(["key key-1"]);
});

test("a push that fails keeps the issued key, and the retry hands over the same one", async () => {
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

test("the retry waits longer each time and ends when only a sign-in helps", async () => {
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

test("a retry whose bridge ends in the middle of it is the last one", async () => {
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
])("the server's answer %j", async (answer, expected) => {
  fixture.server.answer = answer;
  expect(await keys.handOver()).toEqual({ ok: false, ...expected });
  expect(fixture.manager.log).toEqual([]);
});

test("a restarted bridge gets the key again without a question to the server", async () => {
  await keys.handOver();
  fixture.manager.enter("crashed");
  fixture.manager.enter("running");
  await wait(0);
  expect(fixture.manager.log).toEqual(["key key-1", "key key-1"]);
  expect(fixture.reports).toEqual(["start ok", "repush ok"]);
  expect(fixture.server.issued).toBe(1);
});

test("a bridge that crashed before it had a key gets one when it is up again", async () => {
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
/** After the first. */
const pushes = () => fixture.manager.log.filter((entry) => entry.startsWith("key")).length - 1;

test("a long loss of the bridge server leads to one push every five minutes, also when it is told only once", async () => {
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
  // A connection that comes and goes doesn't bring the next one nearer.
  report("connected");
  report("disconnected");
  await wait(2 * MINUTE);
  expect(pushes()).toBe(2);
  report("connected");
  await wait(60 * MINUTE);
  expect(pushes()).toBe(2);
  expect(fixture.server.issued).toBe(1);
});

test("while the bridge server itself is away, the accounts are left alone and the key isn't called refused", async () => {
  fixture.server.isUp = false;
  await keys.handOver();
  report("disconnected");
  await wait(60 * MINUTE);
  expect(pushes()).toBe(0);
  expect(reason()).toBeNull();
  // It may be back under its other name alone.
  fixture.server.isUp = true;
  await wait(5 * MINUTE);
  expect(pushes()).toBe(1);
});

const DAY = 24 * 60 * MINUTE;
const reason = () => fixture.status.getKeyStatus()?.reason ?? null;
/** As the program's next start. */
const startAnew = async () => {
  fixture.manager.enter("idle");
  wire();
  fixture.manager.enter("running");
  await keys.handOver();
};

test("a key that the server lets in no more is told after ten minutes, and replaced only when the user says so", async () => {
  await keys.handOver();
  report("connected");
  report("disconnected");
  await wait(11 * MINUTE);
  expect(reason()).toBeNull();
  await wait(MINUTE);
  expect(fixture.status.getKeyStatus()).toMatchObject({ reason: "key_refused", handlungNoetig: true });
  // Each key costs another computer its own. Neither time nor a restart of the bridge asks for one.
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

test("what a new key didn't mend costs no other computer its key, after a restart neither", async () => {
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
  // The firewall lets it through at last.
  report("connected");
  expect(reason()).toBeNull();
  report("disconnected");
  await wait(DAY);
  expect(reason()).toBe("key_refused");
});

test("a bridge that is let in before it answers for its key counts as well, in each run", async () => {
  const { manager } = fixture;
  manager.calling = async () => report("connected");
  await keys.handOver();
  manager.calling = async () => {};
  await startAnew();
  await wait(DAY);
  expect(reason()).toBe("key_refused");
});

test("for a key that was never let in none is offered", async () => {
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
])("keys whose answers may be lost cost at most two computers theirs: %j", async (answer, most) => {
  fixture.server.answer = answer;
  await keys.handOver();
  await wait(DAY);
  // As each new page does, and each bridge that comes back.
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

test("without the system's encryption the key never touches the disk", async () => {
  fixture.encryption.available = false;
  await keys.handOver();
  expect(fixture.files()).toEqual([]);
  expect(await keys.handOver()).toMatchObject({ reused: true });
});

test("an unreadable key file counts as none, and a left-over temporary file goes", async () => {
  writeFileSync(join(fixture.folder, "bridge-key.enc"), "damaged");
  writeFileSync(join(fixture.folder, "bridge-key.enc.tmp"), "half");
  expect(await keys.handOver()).toEqual({ ok: true });
  expect(fixture.files()).toEqual(["bridge-key.enc"]);
  keys.forgetKey();
  expect(fixture.files()).toEqual([]);
});
