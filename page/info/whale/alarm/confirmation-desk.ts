import { isRecord } from "../../../../src/page-api/is-record";
import { createStore } from "../../../state/storage/create-store";
import { wallNow } from "../../../state/when";
import { storedCommands } from "../../../trading/commands/stored-commands";
import { type Confirmation, encodeConfirmation, expiryIn5Minutes, newNonce } from "../protocol/confirmation";
import type { WhaleIntent } from "../protocol/trade-intent";
import type { RegisteredDevice, WhaleClient } from "../protocol/whale-client";
import { isUnreachable, messageOf, WhaleError } from "../protocol/whale-error";

/**
 * The user's consent to a trade that the whale service has proposed. It was sent to the service, or is about to be
 * sent. Until the service answers, it is unknown whether the trade was made.
 */
interface SentConfirmation {
  nonce: string;
  ablauf_ts: string;
  isDone: boolean;
}

/**
 * The confirmations by the id of their trade. A confirmed trade is never offered again, even if the service still lists
 * it. All users of this computer share the confirmations, because the service registers the computer and not each user,
 * so they all see the same trades.
 */
export const SentConfirmations = storedCommands<SentConfirmation>("terminal.whale-confirmations", (entry) => {
  const { nonce, ablauf_ts, isDone } = isRecord(entry) ? entry : {};
  return typeof nonce === "string" && typeof ablauf_ts === "string"
    ? { nonce, ablauf_ts, isDone: isDone === true }
    : undefined;
});

export type Outcome =
  | { kind: "none" | "sending" | "sent" | "expired" | "unreachable" }
  /** A confirmation got no answer, and the service no longer offers its trade. So the trade may have been made. */
  | { kind: "gone" }
  | { kind: "failed"; reason: string };

interface Desk {
  preview: Confirmation | null;
  outcome: Outcome;
}

/** How long an expired confirmation is remembered. By then, the whale service no longer lists the confirmed trade. */
const REMEMBERED_MS = 7 * 86_400_000;

const EMPTY: Desk = { preview: null, outcome: { kind: "none" } };

/** The open preview and its outcome. All panels share them, so that two panels can't confirm the same trade twice. */
export const ConfirmationDesk = createStore<Desk>(() => EMPTY);

const { getState, setState } = ConfirmationDesk;

/**
 * Opens a preview of what will be signed. If an earlier confirmation of the trade got no answer, the preview reuses its
 * nonce, so that the service can recognise that it is the same confirmation.
 */
export function prepareConfirmation(intent: WhaleIntent, { userId, geraetId }: RegisteredDevice): void {
  if (getState().preview) return;
  const now = wallNow();
  const earlier = SentConfirmations.get(intent.intent_id);
  const kept = earlier && Date.parse(earlier.ablauf_ts) > now ? earlier : null;
  try {
    const preview = encodeConfirmation({
      aktionstyp: "confirmation",
      nonce: kept?.nonce ?? newNonce(),
      user_id: userId,
      geraet_id: geraetId,
      ablauf_ts: kept?.ablauf_ts ?? expiryIn5Minutes(now),
      ...intent,
    });
    setState({ preview, outcome: { kind: "none" } });
  } catch (error) {
    setState({ preview: null, outcome: { kind: "failed", reason: messageOf(error) } });
  }
}

export function cancelConfirmation(): void {
  if (getState().outcome.kind !== "sending") setState(EMPTY);
}

export async function sendConfirmation(client: WhaleClient): Promise<void> {
  const { preview, outcome } = getState();
  if (!preview || outcome.kind === "sending") return;
  setState({ outcome: { kind: "sending" } });
  setState(await send(client, preview));
}

async function send(client: WhaleClient, preview: Confirmation): Promise<Partial<Desk>> {
  const { intent_id, nonce, ablauf_ts } = preview.payload;
  const isRepeated = SentConfirmations.get(intent_id) !== undefined;
  try {
    if (isRepeated && !isListed(await client.intents(), intent_id)) return settleGone(intent_id);
    if (Date.parse(ablauf_ts) <= wallNow()) return { outcome: { kind: "expired" } };
    // Store the confirmation before it is sent, because the page may be reloaded before the answer comes.
    SentConfirmations.note(intent_id, { nonce, ablauf_ts, isDone: false });
    await client.confirm(preview);
  } catch (error) {
    // Forget a confirmation that certainly had no effect. But keep a repeated one, because the first confirmation may
    // have arrived.
    const isUnclear = error instanceof WhaleError && error.isUnclear;
    if (!isUnclear && !isRepeated) SentConfirmations.forget(intent_id);
    if (!isUnreachable(error)) return { outcome: { kind: "failed", reason: messageOf(error) } };
    // If the outcome is unclear, the panel already warns that the trade may have been made, so add no other message.
    return { outcome: { kind: isUnclear ? "none" : "unreachable" } };
  }
  SentConfirmations.change(intent_id, { isDone: true });
  return { preview: null, outcome: { kind: "sent" } };
}

/**
 * Compares the stored confirmations with the trades that the service still offers. If a trade is no longer offered, its
 * unanswered confirmation counts as done.
 */
export function settleBy(intents: readonly WhaleIntent[]): void {
  if (getState().outcome.kind === "sending") return;
  for (const [id, { isDone, ablauf_ts }] of Object.entries(SentConfirmations.store.getState().commands)) {
    if (isListed(intents, id)) continue;
    if (!isDone) {
      const { preview } = getState();
      setState({ ...settleGone(id), ...(preview?.payload.intent_id !== id && { preview }) });
    } else if (Date.parse(ablauf_ts) < wallNow() - REMEMBERED_MS) SentConfirmations.forget(id);
  }
}

/**
 * Forgets the confirmed trades, but not those with an unclear outcome. Call this after this computer was registered
 * with the whale service. It may be another service than before, which can use the ids of old trades for new ones.
 */
export const forgetConfirmed = (): void =>
  SentConfirmations.replace((all) => Object.fromEntries(Object.entries(all).filter(([, { isDone }]) => !isDone)));

function settleGone(id: string): Desk {
  SentConfirmations.change(id, { isDone: true });
  return { preview: null, outcome: { kind: "gone" } };
}

const isListed = (intents: readonly WhaleIntent[], id: string) => intents.some(({ intent_id }) => intent_id === id);
