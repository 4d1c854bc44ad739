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
    "two local accounts at the same broker",
    [account("l1", "Demo", local), account("l2", "Demo", local)],
    [account("s", "Demo")],
    ["l1:local", "l2:local"],
  ],
  [
    "a connected account elsewhere, while the server also lists the local one",
    [account("l", "Demo", local)],
    [account("l", "Demo"), account("s", "Demo"), account("old", "Demo", { state: "connecting" })],
    ["l:local", "s"],
  ],
  [
    "two connected accounts elsewhere, and a former id of one of them",
    [],
    [account("s1", "Demo"), account("s2", "demo"), account("old", "Demo", { state: "connecting" })],
    ["s1", "s2"],
  ],
  [
    "two exchanges with the same label",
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
    "labels that don't identify an account",
    [account("l", "mt5", local)],
    [account("s", "MT5"), account("t", "T"), account("u", "")],
    ["l:local", "s", "t", "u"],
  ],
] as [string, Connection[], Connection[], string[]][])("an account is listed once: %s", (_, here, there, expected) => {
  const reached = new Set(there.filter(({ state }) => state === "connected").map(({ id }) => id));
  const merged = mergeConnectionLists(here, there, reached).map(({ id, local }) => (local ? `${id}:local` : id));
  expect(merged).toEqual(expected);
});

test("an account of the server survives failures and 24 answers without it, and the user's chosen account always stays", () => {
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

test("an exchange keeps its state while the server doesn't answer", () => {
  const linked = [{ conn: account("crypto-okx", "OKX", { platform: "crypto" }), fehltSeit: 0 }];
  const silent = applyAvailabilityMemory(linked, { art: "fehler", grund: "transient" }, null);
  expect(silent).toMatchObject([{ conn: { state: "connected", verfuegbarkeitGrund: "poll_fehler" } }]);
  const gone = applyAvailabilityMemory(silent, { art: "gueltig_leer" }, null);
  expect(gone).toMatchObject([{ conn: { state: "unavailable", verfuegbarkeitGrund: "nicht_in_liste" } }]);
});

test("one invalid exchange makes the whole answer invalid", () => {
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

test("a slow answer is ignored if the user has changed, or if a newer call was faster", async () => {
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
  // Two calls at the same time would share one answer.
  vi.spyOn(performance, "now").mockReturnValue(performance.now() + 5000);
  const newer = loadConnections();
  await vi.waitFor(() => expect(call).toBe(3));
  slow[2]?.settle({ connections: [{ id: "new", status: "connected" }] });
  const list = await newer;
  expect(list.map(({ id }) => id)).toEqual(["here", "new"]);
  slow[1]?.settle({ connections: [] });
  expect(await older).toBe(list);
});

test("if the server rejects the request, its accounts stay in the list, with the reason", async () => {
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

test("an account elsewhere stays in the list while it is away, even if another account has the same name", async () => {
  const far = (id: string, status: string) => ({ id, accountLabel: "Far", status });
  const answers = ["offline", "connected", "offline"].map((status) => [far("1", "connected"), far("2", status)]);
  const server = serverOf({
    "/api/bridge/data": () => ({ connections: answers.shift() }),
    "/api/crypto/connections": () => ({ ok: true, connections: [] }),
  });
  installHost({ api: server });
  const { loadConnections } = await import("./connections");
  const load = async () => (await loadConnections()).map(({ id, state }) => `${id} ${state}`);
  expect(await load()).toEqual(["1 connected"]);
  expect(await load()).toEqual(["1 connected", "2 connected"]);
  expect(await load()).toEqual(["1 connected", "2 connecting"]);
});

test("an exchange that the user has removed doesn't come back with the answer to an earlier request", async () => {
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

test("an account with an invalid name is listed without it, and doesn't affect other accounts", async () => {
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

test("a local account appears even if the server doesn't answer", async () => {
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
