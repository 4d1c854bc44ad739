import { isCurrent } from "../../../state/accounts/account-figures";
import { followAccounts } from "../../../state/accounts/account-news";
import { loadHistoryDeals } from "../../../state/accounts/closed-deals";
import { COMMAND_SHOWN_MS } from "../../../state/accounts/mt-positions";
import { keepAsking } from "../../../state/poll";
import { type BridgeCommandResult, bridgeCommandsApi } from "../../../state/server/bridge-routes";
import { steadyNow } from "../../../state/steady-clock";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import { besideOthers, changedLots, hasNetted, hasRun, isDealOf, placeOf } from "./command-traces";
import { serverCommandResult } from "./mt-commands";
import { changeCommand, isBesideOthers, type OpenCommand, openCommand } from "./open-commands";

/** What was learned later. A part carries the lots that were done; null when the command has lost its object. */
export type Learned = { ran: boolean } | { filled: number } | null;

/** By command id: how to end them. */
const followUps = new Map<string, () => void>();

/**
 * What a trading program had already taken when its bridge ended shows by then. A broker may need long when everybody
 * trades, and whoever hears "not carried out" sends another one.
 */
const SETTLED_MS = 20_000;

/** Looks for what became of an open command until it is known: in the server's results, and on the account itself. */
export function followUp(id: string, tell: (found: Learned) => void): void {
  if (followUps.has(id) || !openCommand(id)) return;
  const since = steadyNow();
  const ends: (() => void)[] = [];
  const end = () => {
    followUps.delete(id);
    for (const each of ends) each();
  };
  followUps.set(id, end);
  const learn = (found: Learned) => {
    if (followUps.get(id) !== end) return;
    end();
    tell(found);
  };

  /** When the server told that a level was set which a later command had moved on: only the account knows which came last. */
  let setAt: number | undefined;
  let isAsking = false;
  /** When the bridge that took the command was first seen to be another's predecessor. */
  let overSince: number | undefined;
  const askBridge = async (command: OpenCommand, pushedAt: number) => {
    if (isAsking) return;
    isAsking = true;
    if (overSince === undefined) overSince = (await isBridgeReplaced(command)) ? steadyNow() : undefined;
    else if (pushedAt > overSince + SETTLED_MS && (await isMissingInDeals(command))) learn({ ran: false });
    isAsking = false;
  };
  ends.push(
    followAccounts(({ positions, now }) => {
      const command = openCommand(id);
      if (!command) return learn(null);
      const { sent, others, isPartly } = command;
      const { rows, toldAt = 0, pushedAt = 0 } = positions.get(sent.account) ?? { rows: [] };
      const isAlone = !isBesideOthers(command);
      const known = isAlone ? sent : besideOthers(sent, rows);
      // An old list may have lost its rows: a position that is missing there isn't closed. And while an equal order is on
      // its way, a new position may be that one's.
      if (toldAt <= since || !isCurrent(toldAt, now) || runningAt(CommandsStore.getState(), placeOf(sent))) return;
      const isAboutNothing = sent.ticket !== undefined && !rows.some(({ ticket }) => ticket === sent.ticket);
      if (isAboutNothing && (sent.action === "modify" || isPartly)) learn(null);
      else if (isPartly) {
        const filled = isAlone && others === 0 ? changedLots(sent, rows) : 0;
        if (filled > 0 && filled < sent.size) learn({ filled });
      } else if (hasRun(known, rows, others)) learn({ ran: true });
      else if (now - since < COMMAND_SHOWN_MS && hasNetted(known, rows, others)) learn({ ran: true });
      else if (setAt !== undefined && toldAt > setAt + SETTLED_MS) learn(null);
      else if (pushedAt > since) void askBridge({ ...command, sent: known }, pushedAt);
    }),
  );
  ends.push(
    keepAsking(
      () => listedResult(id),
      (listed) => {
        const { result } = serverCommandResult(listed, "");
        if (result === "partly") changeCommand(id, { isPartly: true });
        else if (result === "done" && openCommand(id)?.movedOnTo !== undefined) setAt = steadyNow();
        else if (result !== "unclear") learn({ ran: result === "done" });
      },
    ),
  );
}

async function listedResult(id: string): Promise<BridgeCommandResult> {
  const relayId = openCommand(id)?.relayId;
  const { results } = relayId ? await bridgeCommandsApi.results() : { results: [] };
  const found = results.find(({ commandId }) => commandId === relayId);
  if (!found) throw new Error("no result yet");
  return found;
}

/** What it had in hand went with it. As long as it lives, it may still carry the command out. */
async function isBridgeReplaced({ bridgeRun }: OpenCommand): Promise<boolean> {
  const run = await currentBridgeRun();
  return bridgeRun !== undefined && run !== undefined && run !== bridgeRun;
}

export const currentBridgeRun = async (): Promise<string | undefined> =>
  (await window.terminal?.bridge?.getState?.().catch(() => undefined))?.run;

/** An order that was filled and closed again at once has left no position. Of a part, only the lots before it tell. */
async function isMissingInDeals({ sent, at }: OpenCommand): Promise<boolean> {
  if (sent.action !== "order") return sent.action !== "part" || sent.before !== null;
  const { deals, error } = await loadHistoryDeals(sent.account, 1);
  // Brokers east of Greenwich may stamp earlier deals with later times: then it stays unclear.
  return error === null && !deals.some((deal) => isDealOf(sent, deal) && Number(deal.time) * 1000 > at - DEAL_SLACK_MS);
}

const DEAL_SLACK_MS = 180_000;
