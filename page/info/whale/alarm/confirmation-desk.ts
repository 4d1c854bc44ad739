import { isRecord } from "../../../../src/page-api/is-record";
import { createStore } from "../../../state/storage/create-store";
import { wallNow } from "../../../state/when";
import { storedCommands } from "../../../trading/commands/stored-commands";
import { type Confirmation, encodeConfirmation, expiryIn5Minutes, newNonce } from "../protocol/confirmation";
import type { WhaleIntent } from "../protocol/trade-intent";
import type { RegisteredDevice, WhaleClient } from "../protocol/whale-client";
import { isUnreachable, messageOf, WhaleError } from "../protocol/whale-error";

/** A confirmation that left, or is about to. Without an answer it may have been traded, or may still be. */
interface SentConfirmation {
  nonce: string;
  ablauf_ts: string;
  isDone: boolean;
}

/**
 * By intent. One that was confirmed is never offered again, whatever the service still lists. They are this computer's, as
 * its key is: whoever signs in next meets the same service, and the same intents.
 */
export const SentConfirmations = storedCommands<SentConfirmation>("terminal.whale-confirmations", (entry) => {
  const { nonce, ablauf_ts, isDone } = isRecord(entry) ? entry : {};
  return typeof nonce === "string" && typeof ablauf_ts === "string"
    ? { nonce, ablauf_ts, isDone: isDone === true }
    : undefined;
});

export type Outcome =
  | { kind: "none" | "sending" | "sent" | "expired" | "unreachable" }
  /** The answer got lost, and now the intent is no longer open. */
  | { kind: "gone" }
  | { kind: "failed"; reason: string };

interface Desk {
  preview: Confirmation | null;
  outcome: Outcome;
}

/** After that no service lists an intent again. */
const REMEMBERED_MS = 7 * 86_400_000;

const EMPTY: Desk = { preview: null, outcome: { kind: "none" } };

/** One for the whole page: two panels must not confirm the same intent twice. */
export const ConfirmationDesk = createStore<Desk>(() => EMPTY);

const { getState, setState } = ConfirmationDesk;

/** Shows what would be signed. An intent that may have been confirmed keeps its nonce, so that it counts only once. */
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

/** Nothing is given up while it is on its way. */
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
    // Before it leaves: a page that is loaded anew meanwhile must know of it.
    SentConfirmations.note(intent_id, { nonce, ablauf_ts, isDone: false });
    await client.confirm(preview);
  } catch (error) {
    // Another error came up before anything was sent; and a refusal of the second try says nothing of the first.
    const isUnclear = error instanceof WhaleError && error.isUnclear;
    if (!isUnclear && !isRepeated) SentConfirmations.forget(intent_id);
    if (!isUnreachable(error)) return { outcome: { kind: "failed", reason: messageOf(error) } };
    // That it may have been carried out is said as long as that is so.
    return { outcome: { kind: isUnclear ? "none" : "unreachable" } };
  }
  SentConfirmations.change(intent_id, { isDone: true });
  return { preview: null, outcome: { kind: "sent" } };
}

/** What is open now tells what became of confirmations without an answer. */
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

/** A service that takes this device anew may be a new one too, and count its intents from the beginning. */
export const forgetConfirmed = (): void =>
  SentConfirmations.replace((all) => Object.fromEntries(Object.entries(all).filter(([, { isDone }]) => !isDone)));

function settleGone(id: string): Desk {
  SentConfirmations.change(id, { isDone: true });
  return { preview: null, outcome: { kind: "gone" } };
}

const isListed = (intents: readonly WhaleIntent[], id: string) => intents.some(({ intent_id }) => intent_id === id);
