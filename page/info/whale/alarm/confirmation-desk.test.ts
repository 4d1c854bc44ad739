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

/** Opens the preview anew and answers its nonce. */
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

test("a refused confirmation is made anew; one without an answer keeps its nonce, also once the service refuses it", async () => {
  const first = nonceOfNext();
  await sendWith(REFUSED);
  const second = nonceOfNext();
  expect(second).not.toBe(first);
  await sendWith(LOST);
  expect(nonceOfNext()).toBe(second);
  // It may be refused because the first one arrived.
  await sendWith(REFUSED);
  expect(nonceOfNext()).toBe(second);
  vi.advanceTimersByTime(300_000);
  await sendConfirmation(client);
  expect(ConfirmationDesk.getState().outcome.kind).toBe("expired");
  expect(nonceOfNext()).not.toBe(second);
});

test("nothing is repeated while the open intents can't be read, or when the intent is gone", async () => {
  nonceOfNext();
  await sendWith(LOST);
  // The warning that it may have been done stands there; "not sent" would be false.
  expect(ConfirmationDesk.getState().outcome.kind).toBe("none");
  client.intents.mockRejectedValueOnce(new WhaleError("down", null));
  await sendConfirmation(client);
  expect(ConfirmationDesk.getState().outcome.kind).toBe("unreachable");
  client.intents.mockResolvedValueOnce([]);
  await sendConfirmation(client);
  expect(client.confirm).toHaveBeenCalledTimes(1);
  expect(ConfirmationDesk.getState()).toEqual({ preview: null, outcome: { kind: "gone" } });
});

test("two presses send once, and what was confirmed stays known while the service still lists it", async () => {
  nonceOfNext();
  await Promise.all([sendConfirmation(client), sendConfirmation(client)]);
  expect(client.confirm).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(30 * 86_400_000);
  settleBy([intent]);
  expect(SentConfirmations.get(intent.intent_id)?.isDone).toBe(true);
  settleBy([]);
  expect(SentConfirmations.get(intent.intent_id)).toBeUndefined();
});

test("the next user of this computer can't confirm anew what may have been done; a new service's first intent is shown", async () => {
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
