import { isRecord } from "../../src/page-api/is-record";
import { parseJson, readJson, writeText } from "./storage/local-storage";
import type { SymbolBinding } from "./types";

/** What outlives a run of the broker store, per user. */
export interface BrokerChoice {
  preferredBrokerId: string | null;
  bindings: Record<string, SymbolBinding>;
}

export const BROKER_CHOICES_KEY = "brantel-broker-wahl-v1";

/** The entries of every user who signed in on this machine, unchecked. */
export function readBrokerChoices(): Record<string, unknown> {
  const choices = readJson(BROKER_CHOICES_KEY);
  return isRecord(choices) ? choices : {};
}

/** The user's own entry, repaired; null when it says nothing. */
export function readBrokerChoice(userId: string): BrokerChoice | null {
  const choices = readBrokerChoices();
  const entry = Object.hasOwn(choices, userId) ? choices[userId] : null;
  if (!isRecord(entry)) return null;
  const { preferredBrokerId, bindings: stored } = entry;
  const bindings: Record<string, SymbolBinding> = {};
  for (const [symbol, value] of Object.entries(isRecord(stored) ? stored : {})) {
    if (!isRecord(value) || typeof value.connectionId !== "string" || value.connectionId === "") continue;
    const { connectionId, broker, platform } = value;
    bindings[symbol] = { connectionId, broker: text(broker), platform: text(platform) };
  }
  const preferred = typeof preferredBrokerId === "string" && preferredBrokerId !== "" ? preferredBrokerId : null;
  if (preferred === null && Object.keys(bindings).length === 0) return null;
  return { preferredBrokerId: preferred, bindings };
}

export function writeBrokerChoice(userId: string, { preferredBrokerId, bindings }: BrokerChoice): void {
  writeText(BROKER_CHOICES_KEY, JSON.stringify({ ...readBrokerChoices(), [userId]: { preferredBrokerId, bindings } }));
}

/** A user's own copy holds the others' entries as they once were: only his is taken from it. */
export function choicesWithCopyOf(userId: string, copy: string): string {
  const copied = parseJson(copy);
  if (!isRecord(copied)) return copy;
  const own = Object.hasOwn(copied, userId) ? { [userId]: copied[userId] } : {};
  return JSON.stringify({ ...readBrokerChoices(), ...own });
}

const text = (value: unknown): string => (value === null || value === undefined ? "" : String(value));
