import { useCallback, useEffect, useMemo, useState } from "react";
import type { WhaleKeyStatus } from "../../../../src/page-api/types";
import { useAnswer } from "../../../state/use-answer";
import { device } from "../protocol/device";
import type { WhaleIntent } from "../protocol/trade-intent";
import { createWhaleClient, isServiceRunning, type RegisteredDevice, type WhaleClient } from "../protocol/whale-client";
import { messageOf, WhaleError } from "../protocol/whale-error";
import { ConfirmationDesk, settleBy } from "./confirmation-desk";

const POLL_MS = 10_000;

/**
 * Returns whether this computer can confirm trades: whether it has a key, and is registered with the whale service,
 * which proposes the trades. Call `ask` to load this status again.
 */
export function useKeyStatus() {
  const [known, setKnown] = useState<{ status?: WhaleKeyStatus; failure?: string }>({});
  const ask = useCallback(async () => {
    try {
      setKnown({ status: await device.status() });
    } catch (error) {
      setKnown({ failure: messageOf(error) });
    }
  }, []);
  useEffect(() => void ask(), [ask]);
  return { ...known, ask };
}

/** Returns whether the service is running, or null while that isn't known. */
export function useServiceHealth(): boolean | null {
  const { value, fault } = useAnswer("", { everyMs: POLL_MS, ask: isServiceRunning });
  return fault === null ? value : false;
}

export type Link =
  | { state: "asking" | "connected" | "unreachable" }
  /** The service doesn't know this device, or no longer accepts it. */
  | { state: "refused"; reason: string };

interface Alarm {
  client: WhaleClient;
  link: Link;
  /** The trades that the whale service proposed in its last successful answer. */
  intents: readonly WhaleIntent[];
}

const NO_INTENTS: readonly WhaleIntent[] = [];

export function useWhaleIntents(registered: RegisteredDevice): Alarm {
  const client = useMemo(() => createWhaleClient(registered), [registered]);
  // Don't poll while a confirmation is being sent. Poll immediately afterwards: if no answer came, the new list of
  // trades can show whether the confirmation has arrived.
  const isSending = ConfirmationDesk(({ outcome }) => outcome.kind === "sending");
  const source = { everyMs: POLL_MS, ask: client.intents, take: settleBy };
  const { value, fault } = useAnswer(JSON.stringify(registered), isSending ? null : source);
  const link: Link = fault === null ? { state: value ? "connected" : "asking" } : linkAfter(fault);
  return { client, link, intents: value ?? NO_INTENTS };
}

function linkAfter(error: unknown): Link {
  // Only these two codes mean that the service doesn't accept this device. After any other error, the terminal keeps
  // trying.
  const isRefused = error instanceof WhaleError && (error.status === 401 || error.status === 403);
  return isRefused ? { state: "refused", reason: messageOf(error) } : { state: "unreachable" };
}
