import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { handStorageTo } from "../../../state/storage/user-storage";
import type { WhaleIntent } from "../protocol/trade-intent";
import type { WhaleClient } from "../protocol/whale-client";
import { WhaleError } from "../protocol/whale-error";
import {
  ConfirmationDesk,
  cancelConfirmation,
  forgetConfirmed,
  prepareConfirmation,
  SentConfirmations,
  sendConfirmation,
  settleBy,
} from "./confirmation-desk";

const intent: WhaleIntent = {
  intent_id: "wal-1",
  verbindung_id: "v",
  symbol: "BTCUSDT",
  betrag_cents: 5000,
  sl_bp: 150,
  tp_bp: 300,
  modus: "live",
};
const device = { userId: "u", geraetId: "g", keyId: "k" };
const client = { intents: vi.fn<WhaleClient["intents"]>(), confirm: vi.fn<WhaleClient["confirm"]>() };
const LOST = new WhaleError("aborted", null, true);
const REFUSED = new WhaleError("Nonce schon verwendet", 409);

/** Opens a new preview and returns its nonce. */
const nonceOfNext = () => {
  cancelConfirmation();
  prepareConfirmation(intent, device);
  return ConfirmationDesk.getState().preview?.payload.nonce;
};
const sendWith = async (error: Error) => {
  client.confirm.mockRejectedValueOnce(error);
  await sendConfirmation(client);
};

beforeEach(() => {
  vi.useFakeTimers();
  client.intents.mockResolvedValue([intent]);
  client.confirm.mockResolvedValue();
});
afterEach(() => {
  vi.useRealTimers();
  cancelConfirmation();
  SentConfirmations.forget(intent.intent_id);
  client.confirm.mockReset();
});

test("a rejected confirmation gets a new nonce, but one without an answer keeps its nonce, even if the service rejects it later", async () => {
  const first = nonceOfNext();
  await sendWith(REFUSED);
  const second = nonceOfNext();
  expect(second).not.toBe(first);
  await sendWith(LOST);
  expect(nonceOfNext()).toBe(second);
  // The service may reject this confirmation because the first one has arrived.
  await sendWith(REFUSED);
  expect(nonceOfNext()).toBe(second);
  vi.advanceTimersByTime(300_000);
  await sendConfirmation(client);
  expect(ConfirmationDesk.getState().outcome.kind).toBe("expired");
  expect(nonceOfNext()).not.toBe(second);
});

test("a confirmation is not repeated if the open trades can't be loaded, or if the trade is no longer open", async () => {
  nonceOfNext();
  await sendWith(LOST);
  // The user already sees a warning that the trade may have been made. The message "not sent" would be wrong.
  expect(ConfirmationDesk.getState().outcome.kind).toBe("none");
  client.intents.mockRejectedValueOnce(new WhaleError("down", null));
  await sendConfirmation(client);
  expect(ConfirmationDesk.getState().outcome.kind).toBe("unreachable");
  client.intents.mockResolvedValueOnce([]);
  await sendConfirmation(client);
  expect(client.confirm).toHaveBeenCalledTimes(1);
  expect(ConfirmationDesk.getState()).toEqual({ preview: null, outcome: { kind: "gone" } });
});

test("two presses send one confirmation, and a confirmed trade is remembered while the service still lists it", async () => {
  nonceOfNext();
  await Promise.all([sendConfirmation(client), sendConfirmation(client)]);
  expect(client.confirm).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(30 * 86_400_000);
  settleBy([intent]);
  expect(SentConfirmations.get(intent.intent_id)?.isDone).toBe(true);
  settleBy([]);
  expect(SentConfirmations.get(intent.intent_id)).toBeUndefined();
});

test("an unclear confirmation keeps its nonce for the next user of this computer, and a new registration forgets confirmed trades", async () => {
  handStorageTo("a");
  const nonce = nonceOfNext();
  await sendWith(LOST);
  handStorageTo("b");
  expect(nonceOfNext()).toBe(nonce);
  forgetConfirmed();
  expect(nonceOfNext()).toBe(nonce);
  await sendConfirmation(client);
  forgetConfirmed();
  expect(SentConfirmations.get(intent.intent_id)).toBeUndefined();
});
