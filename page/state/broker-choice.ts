import { isRecord } from "../../src/page-api/is-record";
import { isSameEverywhere } from "./account-ids";
import { bindingKey } from "./accounts/connection-rules";
import { LINK_GROUPS } from "./link-groups";
import { parseJson, readJson, writeText } from "./storage/local-storage";
import type { SymbolBinding } from "./types";

/** The accounts that the user chose for symbols. The keys are made by `bindingKey`. */
type Bindings = Record<string, SymbolBinding>;

/** The part of `BrokerStore` that is stored for each user. */
export interface BrokerChoice {
  preferredBrokerId: string | null;
  bindings: Bindings;
}

export const BROKER_CHOICES_KEY = "brantel-broker-wahl-v1";

/** Returns the stored choices of all users of this computer, by user id. The entries aren't validated. */
export function readBrokerChoices(): Record<string, unknown> {
  const choices = readJson(BROKER_CHOICES_KEY);
  return isRecord(choices) ? choices : {};
}

/** Returns the user's valid choices, or null if there are none. */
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

/** Returns the choices that are valid on all of the user's computers, as JSON for the settings sync. */
export function choicesToShare(userId: string): string {
  const { bindings = {} } = readBrokerChoice(userId) ?? {};
  return JSON.stringify({ [userId]: { bindings: filterBindings(bindings, isShared) } });
}

/** Returns the stored choices, merged with `copy` from another computer. Choices that aren't synced stay the same. */
export function choicesWithCopyOf(userId: string, copy: string): string {
  const { preferredBrokerId = null, bindings: own = {} } = readBrokerChoice(userId) ?? {};
  const shared = filterBindings(choiceOf(userId, parseJson(copy))?.bindings ?? {}, isShared);
  const bindings = { ...own, ...shared, ...filterBindings(own, (binding, key) => !isShared(binding, key)) };
  return JSON.stringify({ ...readBrokerChoices(), [userId]: { preferredBrokerId, bindings } });
}

const filterBindings = (bindings: Bindings, isMeant: (binding: SymbolBinding, key: string) => boolean): Bindings =>
  Object.fromEntries(Object.entries(bindings).filter(([key, binding]) => isMeant(binding, key)));

/**
 * Returns true if a choice is also valid on the user's other computers. There, the same id can mean another MetaTrader
 * account or another panel. So the choice must be an exchange, and must not be for a single panel.
 */
const isShared = ({ connectionId }: SymbolBinding, key: string): boolean =>
  isSameEverywhere(connectionId) &&
  (!key.includes(bindingKey("", "")) || LINK_GROUPS.some((group) => key.startsWith(bindingKey(group, ""))));

const text = (value: unknown): string => (value === null || value === undefined ? "" : String(value));
