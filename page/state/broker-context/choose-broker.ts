import type { BrokerReason } from "../accounts/broker-store";
import type { Connection } from "../types";

/**
 * How a poll of the connections changes the active broker:
 * - "wahl" makes `conn` the active broker.
 * - "notnagel" does the same, but only until the preferred broker is listed again. If `conn` is null, the user has no
 *   broker until then.
 * - "keine" changes nothing.
 */
type ChoiceStep =
  { typ: "wahl"; conn: Connection } | { typ: "notnagel"; conn: Connection | null } | { typ: "keine"; conn?: null };

export interface ChoiceInput {
  list: readonly Connection[];
  cur: Connection | null;
  preferredId: string | null;
  grund: BrokerReason;
  heldId?: string | null;
}

/**
 * Chooses the active broker. The broker that the user prefers is used while it is listed, even if it is disconnected.
 * While it is missing, no other one is chosen. If the user prefers none, the first connected broker of the list is
 * used, unless the user already trades with another one (`heldId`).
 */
export function chooseActiveBroker({ list, cur, preferredId, grund, heldId }: ChoiceInput): ChoiceStep {
  const preferred = preferredId ? list.find(({ id }) => id === preferredId) : undefined;
  const place = cur ? list.findIndex(({ id }) => id === cur.id) : -1;
  const isListed = place >= 0;
  const nothing: ChoiceStep = { typ: "keine" };
  if (isListed && (grund !== "notnagel" || cur?.id === preferredId)) return nothing;
  if (preferred) return choose(preferred);
  if (isListed && (preferredId || cur?.id === heldId)) return nothing;
  if (preferredId) return { typ: "notnagel", conn: null };
  const better = isListed ? list.slice(0, place) : list;
  const usable = better.find(({ state, enabled }) => state === "connected" && enabled !== false);
  return usable ? choose(usable) : nothing;
}

const choose = (conn: Connection): ChoiceStep => ({ typ: "wahl", conn });

interface ChoiceTarget {
  preferredBrokerId: string | null;
  setActiveBroker(connection: Connection | null): void;
  setActiveBrokerAuto(connection: Connection | null, grund?: BrokerReason): void;
}

/** Changes the active broker. A broker that was chosen automatically doesn't become the user's preferred one. */
export function applyBrokerChoice(step: ChoiceStep, store: ChoiceTarget): void {
  if (step.typ === "keine") return;
  if (step.typ === "wahl" && store.preferredBrokerId) store.setActiveBroker(step.conn);
  else store.setActiveBrokerAuto(step.conn, "notnagel");
}
