/*
 * Reads a user's broker choice and the list of matched brokers from local storage, and saves that
 * list. Stored values are treated as unknown: unusable parts are dropped one by one, so a damaged
 * binding doesn't cost the user the others.
 */
import { isRecord } from "../../storage/create-store";
import { readJson, writeText } from "../../storage/local-storage";
import type { SymbolBinding } from "../../types";
import { type BrokerChoice, readBrokerChoices } from "./broker-choice";

/** Connections whose symbols the link groups have been matched with, so that it happens once only. */
export const RESOLVED_BROKERS_KEY = "brantel-broker-aufgeloest-v1";

export function readResolvedBrokers(): Set<string> {
  const stored = readJson(RESOLVED_BROKERS_KEY);
  return new Set(Array.isArray(stored) ? stored.filter((id): id is string => typeof id === "string") : []);
}

export function saveResolvedBrokers(ids: ReadonlySet<string>): void {
  writeText(RESOLVED_BROKERS_KEY, JSON.stringify([...ids]));
}

/** The user's own entry, repaired; null when it says nothing. */
export function readBrokerChoice(userId: string): BrokerChoice | null {
  const choices = readBrokerChoices();
  // `hasOwn` keeps a user id such as "constructor" from finding an inherited property.
  const entry = Object.hasOwn(choices, userId) ? choices[userId] : null;
  if (!isRecord(entry)) return null;
  const { preferredBrokerId, bindings: stored } = entry;
  const bindings: Record<string, SymbolBinding> = {};
  for (const [symbol, value] of Object.entries(isRecord(stored) ? stored : {})) {
    // A binding without a connection id points nowhere, so it is skipped.
    if (!isRecord(value) || typeof value.connectionId !== "string" || value.connectionId === "") continue;
    const { connectionId, broker, platform } = value;
    bindings[symbol] = { connectionId, broker: text(broker), platform: text(platform) };
  }
  const preferred = typeof preferredBrokerId === "string" && preferredBrokerId !== "" ? preferredBrokerId : null;
  if (preferred === null && Object.keys(bindings).length === 0) return null;
  return { preferredBrokerId: preferred, bindings };
}

/**
 * Missing values become "", and others are converted, so 5 becomes "5".
 */
const text = (value: unknown): string => (value === null || value === undefined ? "" : String(value));
