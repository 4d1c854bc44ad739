import { isRecord } from "../../storage/create-store";
import { parseJson, readJson, writeText } from "../../storage/local-storage";
import type { Connection, SymbolBinding } from "../../types";
import type { BrokerReason } from "../broker-store";

/** What outlives a run of the broker store, per user. */
export interface BrokerChoice {
  preferredBrokerId: string | null;
  bindings: Record<string, SymbolBinding>;
}

/** What a poll of the connections says about the active broker. */
export type ChoiceStep =
  { typ: "wahl"; conn: Connection } | { typ: "notnagel"; conn: Connection | null } | { typ: "keine"; conn?: null };

interface ChoiceTarget {
  preferredBrokerId: string | null;
  setActiveBroker(connection: Connection | null): void;
  setActiveBrokerAuto(connection: Connection | null, grund?: BrokerReason): void;
}

export const BROKER_CHOICES_KEY = "brantel-broker-wahl-v1";

/** An automatic first pick does not become the user's preference. */
export function applyBrokerChoice(step: ChoiceStep, store: ChoiceTarget): void {
  if (step.typ === "keine") return;
  if (step.typ === "wahl" && store.preferredBrokerId) store.setActiveBroker(step.conn);
  else store.setActiveBrokerAuto(step.conn, "notnagel");
}

export function isLocalOrCrypto(connection: Connection | null | undefined): boolean {
  return connection?.platform === "crypto" || connection?.local === true;
}

/** The entries of every user who signed in on this machine, unchecked. */
export function readBrokerChoices(): Record<string, unknown> {
  const choices = readJson(BROKER_CHOICES_KEY);
  return isRecord(choices) ? choices : {};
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
