import type { BridgeConnection, BridgeStatusSnapshot, ServerBridgeStatus } from "../../page-api/types";

export type TrayColor = "green" | "yellow" | "red";

const MAX_CONNECTIONS = 10;
const SYMBOLS: Record<string, string> = {
  connected: "🟢",
  starting: "🟡",
  login_required: "🟡",
  ea_required: "🟡",
  error: "🔴",
  terminal_not_running: "⚪",
  stopped: "⚪",
  disabled: "⚪",
};

/** Returns the colour of the tray icon. Green means that prices and orders can really get through. */
export function computeColor(snapshot: BridgeStatusSnapshot | null): TrayColor {
  const state = snapshot?.bridge?.state;
  if (!snapshot?.bridge || state === "crashed" || state === "error") return "red";
  if (state !== "running") return "yellow";
  if (snapshot.server?.state !== "connected") return "red";
  const states = connectionsOf(snapshot).map((connection) => connection.state);
  return !states.includes("error") && states.includes("connected") ? "green" : "yellow";
}

export function tooltipFor(snapshot: BridgeStatusSnapshot | null, isBridgeKeptOut = false): string {
  if (!snapshot) return "Kestrova Terminal";
  const count = connectionsOf(snapshot).filter((connection) => connection.state === "connected").length;
  switch (computeColor(snapshot)) {
    case "green":
      return `Kestrova — Verbunden (${count} ${count === 1 ? "Konto" : "Kontos"})`;
    case "yellow":
      if (snapshot.server?.state !== "connected") return "Kestrova — Verbindung wird aufgebaut";
      return count === 0
        ? "Kestrova — Bridge laeuft, kein Broker verbunden"
        : `Kestrova — Teilweise verbunden (${count})`;
    case "red":
      if (snapshot.bridge?.state === "crashed") return "Kestrova — Bridge abgestuerzt (Neustart laeuft)";
      if (snapshot.bridge?.state === "error") return "Kestrova — Bridge konnte nicht gestartet werden";
      return `Kestrova — ${isBridgeKeptOut ? "Verbindungs-Dienst kommt nicht zum Server durch" : "Server nicht erreichbar"}`;
  }
}

/** Returns a menu line for each of the first ten connections. */
export function connectionLines(snapshot: BridgeStatusSnapshot | null): string[] {
  return connectionsOf(snapshot)
    .slice(0, MAX_CONNECTIONS)
    .map(({ state, label, id }) => `  ${SYMBOLS[state] ?? "∘"} ${label || id}`);
}

/** Builds a snapshot from the server's status of the bridge, for when the bridge itself reports nothing. */
export function snapshotFromServer(
  status: ServerBridgeStatus,
  last: BridgeStatusSnapshot | null,
): BridgeStatusSnapshot {
  return {
    bridge: { state: last?.bridge?.state || "running" },
    server: { state: status.online ? "connected" : "disconnected" },
    connections: status.connections.map((connection) => ({
      id: connection.id || connection.label || "",
      label: connection.label || connection.id || "",
      state: connection.status === "connected" ? "connected" : "disabled",
      enabled: connection.status === "connected",
      platform: connection.platform || "unknown",
    })),
  };
}

const connectionsOf = (snapshot: BridgeStatusSnapshot | null): BridgeConnection[] => snapshot?.connections ?? [];
