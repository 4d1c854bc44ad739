import { expect, test } from "vitest";
import type { BridgeConnection, BridgeStatusSnapshot } from "../../page-api/types";
import { computeColor, connectionLines, snapshotFromServer, tooltipFor } from "./tray-view";

const connection = (state: string, label = "Konto", id = "mt5-1"): BridgeConnection => {
  return { id, label, state, enabled: true, platform: "mt5" };
};
const snapshot = (bridge: string, server: string, ...states: string[]): BridgeStatusSnapshot => ({
  bridge: { state: bridge },
  server: { state: server },
  connections: states.map((state) => connection(state)),
});

test.each([
  [null, "red", "Kestrova Terminal"],
  [{}, "red", "Kestrova — Server nicht erreichbar"],
  [snapshot("running", "connected", "connected"), "green", "Kestrova — Verbunden (1 Konto)"],
  [snapshot("running", "connected", "connected", "connected"), "green", "Kestrova — Verbunden (2 Kontos)"],
  [snapshot("running", "connected", "connected", "error"), "yellow", "Kestrova — Teilweise verbunden (1)"],
  [snapshot("running", "connected"), "yellow", "Kestrova — Bridge laeuft, kein Broker verbunden"],
  [snapshot("running", "disconnected", "connected"), "red", "Kestrova — Server nicht erreichbar"],
  [snapshot("starting", "disconnected"), "yellow", "Kestrova — Verbindung wird aufgebaut"],
  [snapshot("crashed", "connected", "connected"), "red", "Kestrova — Bridge abgestuerzt (Neustart laeuft)"],
  [snapshot("error", "disconnected"), "red", "Kestrova — Bridge konnte nicht gestartet werden"],
])("the tray's colour and tooltip are right for %o", (given, color, tooltip) => {
  expect([computeColor(given), tooltipFor(given)]).toEqual([color, tooltip]);
});

test("if only the bridge can't reach the server, the tooltip doesn't call the server unreachable", () => {
  const told = "Kestrova — Verbindungs-Dienst kommt nicht zum Server durch";
  expect(tooltipFor(snapshot("running", "disconnected", "connected"), true)).toBe(told);
  expect(tooltipFor(snapshot("crashed", "disconnected"), true)).toContain("abgestuerzt");
});

test("the tray lists the first ten connections, and shows the id of a connection without a label", () => {
  const connections = [connection("not_found", ""), ...Array.from({ length: 11 }, () => connection("ea_required"))];
  const lines = connectionLines({ connections });
  expect(lines).toHaveLength(10);
  expect(lines.slice(0, 2)).toEqual(["  ∘ mt5-1", "  🟡 Konto"]);
});

test("without the bridge's own data, the tray shows the server's status", () => {
  const status = { state: "connected" as const, online: true, fetchedAt: 1, message: null };
  const connections = [{ id: "", broker: "b", platform: "", label: "A", status: "connected" }];
  const made = snapshotFromServer({ ...status, connections }, snapshot("starting", "connected"));
  expect(made).toEqual({
    bridge: { state: "starting" },
    server: { state: "connected" },
    connections: [{ id: "A", label: "A", state: "connected", enabled: true, platform: "unknown" }],
  });
});
