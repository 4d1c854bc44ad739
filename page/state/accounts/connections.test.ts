import { beforeEach, expect, test, vi } from "vitest";
import type { BridgeConnection } from "../../../src/page-api/types";
import { installHost, later, serverOf } from "../test-host";
import type { Connection } from "../types";
import {
  applyAvailabilityMemory,
  type ConnectionListOutcome,
  mergeConnectionLists,
  parseCryptoConnections,
  type RememberedConnection,
} from "./connections-merge";

const account = (id: string, label: string, fields: Partial<Connection> = {}): Connection => ({
  id,
  platform: "mt5",
  label,
  broker: label,
  state: "connected",
  enabled: true,
  local: false,
  ...fields,
});
const local = { local: true };

test.each([
  ["the same id", [account("a", "X", local)], [account("a", "Y"), account("b", "Z")], ["a:local", "b"]],
  ["the same label", [account("l", "Demo 1", local)], [account("s", " demo 1 ")], ["l:local"]],
  [
    "two of this computer at one broker",
    [account("l1", "Demo", local), account("l2", "Demo", local)],
    [account("s", "Demo")],
    ["l1:local", "l2:local"],
  ],
  [
    "one elsewhere, while the server knows both",
    [account("l", "Demo", local)],
    [account("l", "Demo"), account("s", "Demo"), account("old", "Demo", { state: "connecting" })],
    ["l:local", "s"],
  ],
  ["two of the server with one label", [], [account("s1", "Demo"), account("s2", "demo")], ["s1"]],
  [
    "exchanges with accounts of one name",
    [],
    ["a", "b"].map((id) => account(id, "Main", { platform: "crypto", ...local })),
    ["a:local", "b:local"],
  ],
  [
    "the same label on another platform",
    [account("l", "Demo", local)],
    [account("s", "Demo", { platform: "mt4" })],
    ["l:local", "s"],
  ],
  [
    "labels that name nobody",
    [account("l", "mt5", local)],
    [account("s", "MT5"), account("t", "T"), account("u", "")],
    ["l:local", "s", "t", "u"],
  ],
] as [string, Connection[], Connection[], string[]][])("an account is listed once: %s", (_, here, there, expected) => {
  const merged = mergeConnectionLists(here, there).map(({ id, local }) => (local ? `${id}:local` : id));
  expect(merged).toEqual(expected);
});

test("a server account outlives failures and 24 answers without it; the user's own choice outlives all", () => {
  let memory: RememberedConnection[] = [];
  const answer = (outcome: ConnectionListOutcome) => {
    memory = applyAvailabilityMemory(memory, outcome, "kept");
    return memory.map(({ conn }) => `${conn.id} ${conn.state} ${conn.verfuegbarkeitGrund}`);
  };
  answer({ art: "erfolg", connections: [account("a", "A"), account("kept", "K")] });
  for (let i = 0; i < 50; i++) answer({ art: "fehler", grund: "transient" });
  expect(answer({ art: "fehler", grund: "auth" })).toEqual(["a unavailable auth", "kept unavailable auth"]);
  for (let i = 0; i < 23; i++) answer({ art: "gueltig_leer" });
  expect(answer({ art: "gueltig_leer" })).toContain("a unavailable nicht_in_liste");
  expect(answer({ art: "gueltig_leer" })).toEqual(["kept unavailable nicht_in_liste"]);
  expect(answer({ art: "erfolg", connections: [account("b", "B"), account("kept", "K")] })).toEqual([
    "kept connected frisch",
    "b connected frisch",
  ]);
});

test("an exchange stays what it was while nobody can say what is linked", () => {
  const linked = [{ conn: account("crypto-okx", "OKX", { platform: "crypto" }), fehltSeit: 0 }];
  const silent = applyAvailabilityMemory(linked, { art: "fehler", grund: "transient" }, null);
  expect(silent).toMatchObject([{ conn: { state: "connected", verfuegbarkeitGrund: "poll_fehler" } }]);
  const gone = applyAvailabilityMemory(silent, { art: "gueltig_leer" }, null);
  expect(gone).toMatchObject([{ conn: { state: "unavailable", verfuegbarkeitGrund: "nicht_in_liste" } }]);
});

test("one bad exchange entry makes the whole answer unusable", () => {
  const good = { exchange: "okx", exchangeName: "OKX", status: "connected", tier: "odd" };
  expect(parseCryptoConnections({ ok: true, connections: [good] })).toMatchObject({
    connections: [{ id: "crypto-okx", label: "OKX", state: "connected", local: true }],
  });
  for (const connections of [[good, { exchange: "x", exchangeName: "X" }], [good, good], [good, null], undefined])
    expect(parseCryptoConnections({ ok: true, connections })).toEqual({ art: "fehler", grund: "malformed" });
});

const bridgeAccount: BridgeConnection = {
  id: "here",
  label: "Here",
  state: "connected",
  enabled: true,
  platform: "mt5",
};
beforeEach(() => vi.resetModules());

test("a slow answer for the former user is dropped, and so is one that a newer call overtook", async () => {
  const slow = [later<unknown>(), later<unknown>(), later<unknown>()];
  let call = 0;
  const server = serverOf({
    "/api/bridge/data": () => slow[call++]?.promise,
    "/api/crypto/connections": () => ({ ok: true, connections: [] }),
  });
  installHost({ api: server, bridge: { getStatus: async () => ({ connections: [bridgeAccount] }) } });
  const { loadConnections, resetConnectionMemory } = await import("./connections");
  const former = loadConnections();
  await vi.waitFor(() => expect(call).toBe(1));
  resetConnectionMemory();
  slow[0]?.settle({ connections: [{ id: "former-user", status: "connected" }] });
  expect(await former).toEqual([]);

  const older = loadConnections();
  await vi.waitFor(() => expect(call).toBe(2));
  // Two calls at the same moment would share one answer.
  vi.spyOn(performance, "now").mockReturnValue(performance.now() + 5000);
  const newer = loadConnections();
  await vi.waitFor(() => expect(call).toBe(3));
  slow[2]?.settle({ connections: [{ id: "new", status: "connected" }] });
  const list = await newer;
  expect(list.map(({ id }) => id)).toEqual(["here", "new"]);
  slow[1]?.settle({ connections: [] });
  expect(await older).toBe(list);
});

test("an account of the server stays listed with the reason when the request is refused", async () => {
  let refused = false;
  const server = serverOf({
    "/api/bridge/data": () => {
      if (refused) throw 401;
      return { connected: false, connections: [{ connectionId: "far", accountLabel: "Far" }, { broker: "no id" }] };
    },
    "/api/crypto/connections": () => ({ ok: true, connections: [] }),
  });
  installHost({ api: server });
  const { loadConnections } = await import("./connections");
  expect(await loadConnections()).toMatchObject([{ id: "far", state: "connecting", verfuegbarkeitGrund: "frisch" }]);
  refused = true;
  expect(await loadConnections()).toMatchObject([{ id: "far", state: "unavailable", verfuegbarkeitGrund: "auth" }]);
});

test("an exchange that was unlinked is gone, also from a list that was asked for before", async () => {
  const linked = { ok: true, connections: [{ exchange: "okx", exchangeName: "OKX", status: "connected" }] };
  const slow = later<unknown>();
  const answers: unknown[] = [linked, slow.promise, { ok: true, connections: [] }];
  const server = serverOf({ "/api/crypto/connections": () => answers.shift() });
  installHost({ api: server });
  const { loadConnections, forgetConnection } = await import("./connections");
  expect(await loadConnections()).toHaveLength(1);
  const before = loadConnections();
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  forgetConnection("crypto-okx");
  slow.settle(linked);
  expect(await before).toEqual([]);
  expect(await loadConnections()).toEqual([]);
});

test("an account whose name is no text is listed without it, and takes no other with it", async () => {
  const far = { connectionId: 7, platform: -1, broker: {}, accountLabel: "Far", currency: [], status: "connected" };
  const server = serverOf({
    "/api/bridge/data": () => ({ connections: [far, null, "odd"] }),
    "/api/crypto/connections": () => ({ ok: true, connections: [] }),
  });
  const connections = [{ ...bridgeAccount, id: "odd", platform: null, label: 5 }, null, bridgeAccount] as never[];
  installHost({ api: server, bridge: { getStatus: async () => ({ connections }) } });
  const { loadConnections } = await import("./connections");
  expect(await loadConnections()).toMatchObject([
    { id: "odd", platform: "mt5", label: "odd", broker: "MT5" },
    { id: "here", label: "Here" },
    { id: "7", platform: "mt5", label: "Far", broker: "Far" },
  ]);
});

test("an account of this computer doesn't wait for a server that is silent", async () => {
  vi.useFakeTimers();
  const server = serverOf({
    "/api/bridge/data": () => new Promise(() => {}),
    "/api/crypto/connections": () => new Promise(() => {}),
  });
  installHost({ api: server, bridge: { getStatus: async () => ({ connections: [bridgeAccount] }) } });
  const { loadConnections } = await import("./connections");
  const { ServerAccountsStore } = await import("./accounts-known");
  const list = loadConnections();
  await vi.advanceTimersByTimeAsync(3000);
  expect(await list).toMatchObject([{ id: "here" }]);
  expect(ServerAccountsStore.getState().known).toBe("silent");
  vi.useRealTimers();
});
