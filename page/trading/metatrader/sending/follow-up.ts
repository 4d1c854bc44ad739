import { startLimit } from "../../../../src/page-api/limit";
import { AccountClockStore, aheadAt } from "../../../state/accounts/account-clock";
import { isCurrent } from "../../../state/accounts/account-figures";
import { accountNewsNow, followAccounts } from "../../../state/accounts/account-news";
import { loadHistoryDeals } from "../../../state/accounts/closed-deals";
import { accountKey } from "../../../state/accounts/identity";
import { keepAsking } from "../../../state/poll";
import { type BridgeCommandResult, bridgeCommandsApi } from "../../../state/server/bridge-routes";
import { steadyNow, worldTime } from "../../../state/when";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import { targetById } from "./command-target";
import { changedLots, foundIn, isDealOf, type Learned, placeOf } from "./command-traces";
import { serverCommandResult } from "./mt-commands";
import { changeCommand, type OpenCommand, openCommand } from "./open-commands";

/** The functions that end the search for a command's outcome, by command id. */
const followUps = new Map<string, () => void>();

/**
 * How long MetaTrader may still need to carry out commands after their bridge process has ended. Later, a command
 * without a result counts as not carried out, and the user may send the order again. So this time must be long enough
 * for a slow broker on a busy market.
 */
const SETTLED_MS = 20_000;

/** The first and the longest pause between two requests for the deals. Each pause is twice as long as the last one. */
const [FIRST_PAUSE_MS, SLOWEST_MS] = [500, 5 * 60_000];

/** Looks for a command's outcome in the server's results and the account's positions and deals, then calls `tell`. */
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

  let isAsking = false;
  /** True if the bridge process that got the command has ended. */
  let isOver = false;
  let settledAt = Number.POSITIVE_INFINITY;
  const settle = () => {
    settledAt = steadyNow();
  };
  let pauseMs = FIRST_PAUSE_MS;
  let dealsDueAt = 0;
  const askBridge = async (command: OpenCommand, pushedAt: number, found?: Learned) => {
    if (isAsking) return;
    isAsking = true;
    if (found === undefined && !isOver) {
      isOver = await isBridgeReplaced(command);
      if (isOver) ends.push(startLimit(SETTLED_MS, settle));
    } else if ((found !== undefined || pushedAt > settledAt) && steadyNow() >= dealsDueAt) {
      if (found === undefined) {
        if (await isMissingInDeals(command)) learn({ ran: false });
      } else if (await isInDeals(command)) learn(found);
      dealsDueAt = steadyNow() + pauseMs;
      pauseMs = Math.min(2 * pauseMs, SLOWEST_MS);
    }
    isAsking = false;
  };
  ends.push(
    followAccounts(({ positions, now }) => {
      const command = openCommand(id);
      if (!command) return learn(null);
      const { account, before } = command.sent;
      if (command.of !== undefined && command.of !== accountKey(account)) return;
      const { rows, receivedAt = 0, pushedAt = 0 } = positions.get(account) ?? { rows: [] };
      // In an outdated list, a missing position may still be open. And while another command for the same symbol or
      // position is running, a change may be the result of that command.
      const isBusy = runningAt(CommandsStore.getState(), placeOf(command.sent));
      if (receivedAt <= since || !isCurrent(receivedAt, now) || isBusy) return;
      const found = foundIn(rows, command);
      // If the list contains a position from before the command, it is certainly the list of the account that got the
      // command. Otherwise, the user may have signed in to another account in MetaTrader. So if the list comes from the
      // bridge program on this computer (`pushedAt`), its result counts only if the account's deals confirm it.
      const isSame = rows.some(({ ticket }) => Object.hasOwn(before ?? {}, ticket ?? ""));
      if (found !== undefined && (isSame || pushedAt === 0)) learn(found);
      else if (found !== undefined || (pushedAt > since && !command.isPartly)) void askBridge(command, pushedAt, found);
    }),
  );
  ends.push(
    keepAsking(
      () => listedResult(id),
      (listed) => {
        const { result } = serverCommandResult(listed, "");
        if (result === "partly") changeCommand(id, { isPartly: true });
        // If the user has moved the stop or target once more after this command, the server's result isn't enough. Only
        // the account's positions show which of the two changes arrived last.
        else if (result === "done" && openCommand(id)?.movedOnTo !== undefined) return;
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

/** Returns true if the bridge process that got the command has ended, and so can't carry it out any more. */
async function isBridgeReplaced({ bridgeRun }: OpenCommand): Promise<boolean> {
  const { run, hasOthers } = await currentBridge();
  return bridgeRun !== undefined && run !== undefined && run !== bridgeRun && !hasOthers;
}

export const currentBridge = async (): Promise<{ run?: string; hasOthers?: boolean }> =>
  (await window.terminal?.bridge?.getState?.().catch(() => undefined)) ?? {};

/**
 * Call if the positions show no result of the command. Returns true if the command certainly wasn't carried out. For an
 * order or a partial close, the deals must confirm this: the new position may already be closed again, and another
 * order may hide the effect of a partial close.
 */
const isMissingInDeals = async (command: OpenCommand): Promise<boolean> =>
  command.sent.action === "modify" ||
  command.sent.action === "close" ||
  (!mayBeOpenOnMt4(command) && (await isInDeals(command)) === false);

/**
 * Returns true if the order may have opened a position that is still open. MetaTrader 4 lists a trade only after it was
 * closed, so a missing deal doesn't prove there that the order wasn't carried out. If the lots before the order are
 * unknown, any position of the same size may be the order's position.
 */
function mayBeOpenOnMt4({ sent, others }: OpenCommand): boolean {
  if (sent.action !== "order" || targetById(sent.account)?.platform !== "mt4") return false;
  const rows = accountNewsNow().positions.get(sent.account)?.rows ?? [];
  const lots = changedLots({ ...sent, before: sent.before ?? {} }, rows);
  return lots.filter((each) => each === sent.size).length > others;
}

/** Returns true if a deal may be the command's result. Undefined if none was found, but the list is incomplete. */
async function isInDeals({ sent, at }: OpenCommand): Promise<boolean | undefined> {
  const days = 2 + Math.floor((worldTime() - at) / DAY_MS);
  const { rows, missing, error } = await loadHistoryDeals(sent.account, days);
  const since = at / 1000 - DEAL_SLACK_S - mostBehind(sent.account);
  if (rows.some((deal) => isDealOf(sent, deal) && Number(deal.time) > since)) return true;
  return error === null && missing.length === 0 ? false : undefined;
}

const DAY_MS = 86_400_000;
const DEAL_SLACK_S = 180;
const HALF_DAY_S = 43_200;

/**
 * Returns how many seconds the broker's clock may be behind UTC. The times of deals come from this clock, so the search
 * for the command's deal must begin this much earlier. Returns 0 if the clock is ahead of UTC. Deals then have later
 * times than in UTC, so the search may also find a deal from before the command. In this case, the outcome may stay
 * unclear although the command wasn't carried out.
 */
function mostBehind(account: string): number {
  const ahead = AccountClockStore.getState().ahead[account];
  return ahead === undefined ? HALF_DAY_S : Math.max(0, -aheadAt(ahead, worldTime() / 1000));
}
