import { useCallback, useEffect, useMemo, useState } from "react";
import type { WhaleKeyStatus } from "../../../../src/page-api/types";
import { startPoll } from "../../../state/poll";
import { device } from "../protocol/device";
import type { WhaleIntent } from "../protocol/trade-intent";
import { createWhaleClient, isServiceRunning, type RegisteredDevice, type WhaleClient } from "../protocol/whale-client";
import { messageOf, WhaleError } from "../protocol/whale-error";
import { ConfirmationDesk, settleBy } from "./confirmation-desk";

const POLL_MS = 10_000;

/** What this computer has of its own; asked for once, and again on demand. */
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

/** Null while unknown. */
export function useServiceHealth(): boolean | null {
  const [isRunning, setRunning] = useState<boolean | null>(null);
  useEffect(() => {
    const poll = startPoll({
      everyMs: POLL_MS,
      ask: isServiceRunning,
      take: setRunning,
      failed: () => setRunning(false),
      worksOffline: true,
    });
    return poll.end;
  }, []);
  return isRunning;
}

export type Link =
  | { state: "asking" | "connected" | "unreachable" }
  /** The service knows this device not, or no longer. */
  | { state: "refused"; reason: string };

interface Alarm {
  client: WhaleClient;
  link: Link;
  /** The last that were heard of. */
  intents: readonly WhaleIntent[];
}

export function useWhaleIntents(registered: RegisteredDevice): Alarm {
  const client = useMemo(() => createWhaleClient(registered), [registered]);
  const [link, setLink] = useState<Link>({ state: "asking" });
  const [intents, setIntents] = useState<readonly WhaleIntent[]>([]);
  // What became of a confirmation that got no answer is asked for at once.
  const isSending = ConfirmationDesk(({ outcome }) => outcome.kind === "sending");
  useEffect(() => {
    if (isSending) return;
    const poll = startPoll({
      everyMs: POLL_MS,
      ask: client.intents,
      take: (list) => {
        setIntents(list);
        setLink({ state: "connected" });
        settleBy(list);
      },
      failed: (error) => setLink(linkAfter(error)),
      worksOffline: true,
    });
    return poll.end;
  }, [client, isSending]);
  return { client, link, intents };
}

function linkAfter(error: unknown): Link {
  // Any other answer says nothing of this device, and the next one may be a good one.
  const isRefused = error instanceof WhaleError && (error.status === 401 || error.status === 403);
  return isRefused ? { state: "refused", reason: messageOf(error) } : { state: "unreachable" };
}
