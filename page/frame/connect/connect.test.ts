/*
 * Checks the rules behind the dialog for linking accounts, from the bridge's state to the messages
 * for failed links. The tests call these functions directly with small handmade objects, so
 * neither a bridge nor a server is needed. Some objects contain only the fields that matter for
 * the rule, hence the casts to `BridgeConnection`.
 */
import { expect, test } from "vitest";
import type { BridgeConnection, BridgeStatusSnapshot } from "../../../src/page-api/types";
import { t } from "../../texts";
import { deriveBridgeState, isLinked, waitingForHelper } from "./bridge-rules";
import { connectErrorText, otherExchanges } from "./exchanges";

const online: BridgeStatusSnapshot = { server: { state: "connected" }, connections: [] };

// The process is looked at before the server: null and "crashed" keep their results although the
// snapshot says "connected". For "idle" and "running", the snapshot decides.
test.each([
  [null, online, "unknown"],
  ["idle", null, "unknown"],
  ["idle", online, "stopped"],
  ["crashed", online, "error"],
  ["running", null, "running_offline"],
  ["running", online, "running_online"],
] as const)("a process in the state %s with the status %j is shown as %s", (process, snapshot, state) => {
  expect(deriveBridgeState(process, snapshot)).toBe(state);
});

test("a terminal counts as linked by its path, or by its name if the bridge doesn't report a path", () => {
  const terminal = { name: "Demo", exe_path: "C:/a.exe" };
  // The label equals the terminal's name in every case, so a false result must come from the path,
  // the platform or the switched-off state.
  const known = (more: object) => [{ id: "1", platform: "mt5", label: "Demo", ...more } as BridgeConnection];
  expect(isLinked("mt5", terminal, known({ terminal_path: "C:/a.exe" }))).toBe(true);
  // A reported path that differs decides alone, although the names match.
  expect(isLinked("mt5", terminal, known({ terminal_path: "C:/b.exe" }))).toBe(false);
  expect(isLinked("mt5", terminal, known({}))).toBe(true);
  expect(isLinked("mt4", terminal, known({}))).toBe(false);
  // A terminal that was switched off doesn't count as linked, because the user must be able to link it again.
  expect(isLinked("mt5", terminal, known({ state: "stopped" }))).toBe(false);
  expect(isLinked("mt5", terminal, known({ enabled: false }))).toBe(false);
});

test("accounts whose Expert Advisor couldn't be installed are returned separately", () => {
  const account = (id: string, eaNote: string) =>
    ({ id, platform: "mt4", state: "ea_required", eaNote }) as BridgeConnection;
  // Both accounts wait in the state "ea_required"; only the note about the installation separates
  // them.
  const { failed, others } = waitingForHelper([account("a", "dir_not_found"), account("b", "installed")]);
  expect([failed.map(({ id }) => id), others.map(({ id }) => id)]).toEqual([["a"], ["b"]]);
});

test("the other exchanges include neither featured nor connected ones", () => {
  const all = ["bitget", "okx", "alpha", "beta"];
  // "bitget" and "okx" are featured and "beta" is connected, which leaves "alpha".
  expect(otherExchanges(all, new Set(["beta"]), "")).toEqual(["alpha"]);
  // The search text is trimmed and put in lower case, so " AL " becomes "al" and matches "alpha"
  // but not "beta".
  expect(otherExchanges(all, new Set(), " AL ")).toEqual(["alpha"]);
  expect(otherExchanges(all, new Set(), "zz")).toEqual([]);
});

// The code counts before the status: 401 with "invalid_credentials" blames the key, and only 401
// without a code means that the user isn't logged in.
test.each([
  [{ status: 400, data: { error: "invalid_credentials", fehlendesRecht: true } }, "errorMissingPermission"],
  [{ status: 401, data: { error: "invalid_credentials" } }, "errorInvalidCredentials"],
  [{ status: 400, data: { error: "exchange_not_supported" } }, "errorNotImplemented"],
  [{ status: 401 }, "errorNotLoggedIn"],
  [{ status: 0, message: "timeout" }, "errorConnectFailed"],
])("the message for %j is %s", (error, key) => {
  expect(connectErrorText({ message: "", ...error })[0]).toBe(`connectDialog.${key}`);
});

test.each([
  [
    "a known code",
    { status: 429, message: "HTTP 429", data: { error: "rate_limited" } },
    t("cryptoTrade.err.rateLimit"),
  ],
  ["an unknown code", { status: 400, message: "HTTP 400", data: { error: "odd" } }, "odd"],
])("the message for a failed link contains the reason: %s", (_, error, msg) => {
  // Status 429 gives a translated text. For the unknown code, "odd" is expected and not "HTTP
  // 400", because the code is preferred to the message.
  expect(connectErrorText(error)[1]).toEqual({ msg });
});
