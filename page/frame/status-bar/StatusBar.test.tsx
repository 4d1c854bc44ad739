import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeKeyStatus, ServerBridgeStatus } from "../../../src/page-api/types";
import { setBridgeDataEnabled } from "../../state/accounts/bridge-data";
import { BrokerStore } from "../../state/accounts/broker-store";
import { AuthStore } from "../../state/server/auth-store";
import { installHost, later, pushChannel, serverOf } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { StatusBar } from "./StatusBar";

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse("2026-03-04T12:00:00Z") });
  AuthStore.setState({ authenticated: true });
});
afterEach(() => {
  cleanup();
  setBridgeDataEnabled(false);
  BrokerStore.getState().resetBrokerAuswahl();
  vi.useRealTimers();
});

const settle = (ms = 100) => act(() => vi.advanceTimersByTimeAsync(ms));
const status = (state: ServerBridgeStatus["state"]) => ({ state, connections: [] }) as unknown as ServerBridgeStatus;

test("the status bar shows the server's latest status, and a problem with the key only while disconnected", async () => {
  const asked = later<ServerBridgeStatus>();
  const updates = pushChannel<ServerBridgeStatus>();
  const key = { ok: false, reason: "auth_required", handlungNoetig: true } as BridgeKeyStatus;
  installHost({
    status: { get: () => asked.promise, onUpdate: updates.on },
    bridge: { keyStatus: async () => key },
    app: { getVersion: async () => "1.2.3" },
  });
  const { unmount } = render(<StatusBar />);
  expect(screen.getByText("Verbindung wird geprüft …")).toBeTruthy();
  act(() => updates.send(status("waiting")));
  asked.settle(status("connected"));
  await settle();
  expect(screen.getByText("Verbindung wird hergestellt …")).toBeTruthy();
  expect(screen.getByText(/Verbindungsschlüssel: Anmeldung fehlt/)).toBeTruthy();
  act(() => updates.send(status("connected")));
  expect(screen.queryByText(/Verbindungsschlüssel/)).toBeNull();
  expect(screen.getByText("v1.2.3")).toBeTruthy();
  // After the sign-out, the last user's status is hidden until the main process has checked the server again.
  act(() => AuthStore.setState({ authenticated: false }));
  expect(screen.queryByText("Verbunden")).toBeNull();
  unmount();
  expect(updates.listeners).toBe(0);
});

test.each([
  ["key_refused", 1],
  ["key_blocked", 0],
])("the status bar offers a new key only if a new key may help: %s", async (reason, buttons) => {
  const key = { ok: false, reason, handlungNoetig: true } as BridgeKeyStatus;
  installHost({ bridge: { keyStatus: async () => key } });
  render(<StatusBar />);
  await settle();
  expect(screen.getByText("Verbindungs-Dienst kommt nicht zum Server durch")).toBeTruthy();
  expect(screen.queryAllByRole("button", { name: "Computer anmelden" })).toHaveLength(buttons);
});

test("prices count as fresh only while the checks succeed, but the account's figures stay", async () => {
  const symbole = [{ symbol: "EURUSD", klasse: "terminal", zustand: "frisch", markt: "offen", alterS: 1 }];
  const now = new Date().toISOString();
  const kursfrischeServer = {
    version: 1,
    quelle: "bridge:frische",
    zustand: "frisch",
    alterS: 1,
    berechnetAt: now,
    rosterAt: now,
    grund: null,
    symbole,
  };
  const account = { balance: 1000, equity: 1000 };
  const entry = { connectionId: "a", platform: "mt5", status: "connected", account, kursfrischeServer };
  let fails = false;
  const data = () => {
    if (fails) throw 500;
    return { connections: [entry] };
  };
  installHost({ api: serverOf({ "/api/bridge/data": data }) });
  render(<StatusBar />);
  act(() => setBridgeDataEnabled(true));
  await settle();
  expect(screen.getByText("Kurse: Kurse werden aktualisiert (1)")).toBeTruthy();
  expect(screen.getByText("+0.00")).toBeTruthy();
  fails = true;
  await settle(2000);
  expect(screen.getByText("Kurse: Kursfrische noch unbestätigt (1)")).toBeTruthy();
  expect(screen.getAllByText("1'000.00")).toHaveLength(2);
  // Without a sign-in, no account's money is shown.
  act(() => AuthStore.setState({ authenticated: false }));
  expect(screen.queryByText("1'000.00")).toBeNull();
});

test("the status bar shows the active account, and why that account can't be used", async () => {
  const connection: Connection = {
    id: "a",
    platform: "mt5",
    label: "Far",
    broker: "Far",
    state: "unavailable",
    enabled: true,
    local: false,
    verfuegbarkeitGrund: "nicht_in_liste",
  };
  installHost({});
  render(<StatusBar />);
  expect(screen.queryByText("Kein Broker aktiv")).toBeNull();
  act(() => BrokerStore.getState().setConnections([connection]));
  expect(screen.getByText("Kein Broker aktiv")).toBeTruthy();
  act(() => BrokerStore.getState().setActiveBroker(connection));
  expect(screen.getByText("Far MT5")).toBeTruthy();
  expect(screen.getByText("· nicht mehr in aktueller Liste")).toBeTruthy();
  expect(screen.queryByRole("button")).toBeNull();
});
