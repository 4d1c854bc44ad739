import { beforeEach, expect, test, vi } from "vitest";
import { readBrokerChoices, writeBrokerChoice } from "../broker-choice";
import type { BrokerSymbol, Connection } from "../types";
import { BrokerStore } from "./broker-store";

const connection = (id: string, state = "connected"): Connection => ({
  id,
  platform: "mt5",
  label: id,
  broker: id,
  state,
  enabled: true,
  local: true,
});
const store = () => BrokerStore.getState();

beforeEach(() => {
  localStorage.clear();
  store().resetBrokerAuswahl();
});

test("an unchanged list of connections keeps the old objects and calls no listener", () => {
  store().setConnections([connection("a"), connection("b")]);
  const before = store();
  const listener = vi.fn();
  const end = BrokerStore.subscribe(listener);
  store().setConnections([connection("a"), connection("b")]);
  store().clearBinding("XAUUSD");
  end();
  expect(listener).not.toHaveBeenCalled();
  expect(store().connections).toBe(before.connections);
});

test("the active broker gets new data from the list, and stays active if the list doesn't contain it", () => {
  store().setConnections([connection("a"), connection("b")]);
  const { connections } = store();
  store().setActiveBroker(connection("a", "connecting"));
  store().setConnections([connection("a"), connection("b")]);
  expect(store().activeBroker).toBe(connections[0]);
  expect(store().connections).toBe(connections);

  store().setConnections([connection("b")]);
  expect(store().activeBroker).toBe(connections[0]);
  expect(store().connections).toHaveLength(1);
});

test("an empty symbol list keeps the reason why it is empty", () => {
  store().setSymbolsError("not_connected");
  store().setSymbols([]);
  expect(store().symbolsError).toBe("not_connected");
  store().setSymbols([{ name: "Xauusd" } as BrokerSymbol]);
  expect(store()).toMatchObject({ symbolsError: null, symbolNameSet: new Set(["XAUUSD"]) });
});

test.each(["[1]", "{", "null"])("damaged stored choices (%s) are replaced by the next choice", (text) => {
  localStorage.setItem("brantel-broker-wahl-v1", text);
  expect(readBrokerChoices()).toEqual({});
  const choice = { preferredBrokerId: "a", bindings: {} };
  writeBrokerChoice("u1", choice);
  writeBrokerChoice("u2", choice);
  expect(readBrokerChoices()).toEqual({ u1: choice, u2: choice });
});
