import { isRecord } from "../../src/page-api/is-record";
import { isSameEverywhere } from "./account-ids";
import { bindingKey } from "./accounts/connection-rules";
import { LINK_GROUPS } from "./link-groups";
import { parseJson, readJson, writeText } from "./storage/local-storage";
import type { SymbolBinding } from "./types";

/** By `bindingKey`. */
type Bindings = Record<string, SymbolBinding>;

/** What outlives a run of the broker store, per user. */
export interface BrokerChoice {
  preferredBrokerId: string | null;
  bindings: Bindings;
}

export const BROKER_CHOICES_KEY = "brantel-broker-wahl-v1";

/** The entries of every user who signed in on this machine, unchecked. */
export function readBrokerChoices(): Record<string, unknown> {
  const choices = readJson(BROKER_CHOICES_KEY);
  return isRecord(choices) ? choices : {};
}

/** The user's own entry, repaired; null when it says nothing. */
export const readBrokerChoice = (userId: string): BrokerChoice | null => choiceOf(userId, readBrokerChoices());

function choiceOf(userId: string, choices: unknown): BrokerChoice | null {
  const entry = isRecord(choices) && Object.hasOwn(choices, userId) ? choices[userId] : null;
  if (!isRecord(entry)) return null;
  const { preferredBrokerId, bindings: stored } = entry;
  const bindings: Bindings = {};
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

/** What the user's other computers get to know. */
export function choicesToShare(userId: string): string {
  const { bindings = {} } = readBrokerChoice(userId) ?? {};
  return JSON.stringify({ [userId]: { bindings: those(bindings, isShared) } });
}

/** Joins what another computer shares. It never takes the place of what was chosen for this one alone. */
export function choicesWithCopyOf(userId: string, copy: string): string {
  const { preferredBrokerId = null, bindings: own = {} } = readBrokerChoice(userId) ?? {};
  const shared = those(choiceOf(userId, parseJson(copy))?.bindings ?? {}, isShared);
  const bindings = { ...own, ...shared, ...those(own, (binding, key) => !isShared(binding, key)) };
  return JSON.stringify({ ...readBrokerChoices(), [userId]: { preferredBrokerId, bindings } });
}

const those = (bindings: Bindings, isMeant: (binding: SymbolBinding, key: string) => boolean): Bindings =>
  Object.fromEntries(Object.entries(bindings).filter(([key, binding]) => isMeant(binding, key)));

/** A group has its colour everywhere. A ticket of its own may be another one on the next computer. */
const isShared = ({ connectionId }: SymbolBinding, key: string): boolean =>
  isSameEverywhere(connectionId) &&
  (!key.includes(bindingKey("", "")) || LINK_GROUPS.some((group) => key.startsWith(bindingKey(group, ""))));

const text = (value: unknown): string => (value === null || value === undefined ? "" : String(value));
