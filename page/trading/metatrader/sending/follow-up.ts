import { startLimit } from "../../../../src/page-api/limit";
import { AccountClockStore, aheadAt } from "../../../state/accounts/account-clock";
import { isCurrent } from "../../../state/accounts/account-figures";
import { followAccounts } from "../../../state/accounts/account-news";
import { loadHistoryDeals } from "../../../state/accounts/closed-deals";
import { accountKey } from "../../../state/accounts/identity";
import { keepAsking } from "../../../state/poll";
import { type BridgeCommandResult, bridgeCommandsApi } from "../../../state/server/bridge-routes";
import { steadyNow, worldTime } from "../../../state/when";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import { foundIn, isDealOf, type Learned, placeOf } from "./command-traces";
import { serverCommandResult } from "./mt-commands";
import { changeCommand, type OpenCommand, openCommand } from "./open-commands";

/** By command id: how to end them. */
const followUps = new Map<string, () => void>();

/**
 * What a trading program had already taken when its bridge ended shows by then. A broker may need long when everybody
 * trades, and whoever hears "not carried out" sends another one.
 */
const SETTLED_MS = 20_000;

/** Deals that leave it open rarely tell more later, and there may be thousands: they are asked for ever more rarely. */
const [FIRST_PAUSE_MS, SLOWEST_MS] = [500, 5 * 60_000];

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

  let isAsking = false;
  /** The bridge that took the command was seen to be another's predecessor. */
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
      const { rows, toldAt = 0, pushedAt = 0 } = positions.get(account) ?? { rows: [] };
      // An old list may have lost its rows: a position that is missing there isn't closed. And while an equal order is on
      // its way, a new position may be that one's.
      const isBusy = runningAt(CommandsStore.getState(), placeOf(command.sent));
      if (toldAt <= since || !isCurrent(toldAt, now) || isBusy) return;
      const found = foundIn(rows, command);
      // The user may have signed in to another account a moment ago. One that still has an earlier position is the same.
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
        // Of a level that was moved on since, only the account knows which came last.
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

/** What it had in hand went with it. As long as it lives, it may still carry the command out. */
async function isBridgeReplaced({ bridgeRun }: OpenCommand): Promise<boolean> {
  const { run, hasOthers } = await currentBridge();
  return bridgeRun !== undefined && run !== undefined && run !== bridgeRun && !hasOthers;
}

export const currentBridge = async (): Promise<{ run?: string; hasOthers?: boolean }> =>
  (await window.terminal?.bridge?.getState?.().catch(() => undefined)) ?? {};

/** An order that was filled and closed again at once has left no position, and other orders may hide what a part took. */
const isMissingInDeals = async (command: OpenCommand): Promise<boolean> =>
  command.sent.action === "modify" || command.sent.action === "close" || (await isInDeals(command)) === false;

/** Whether a deal may be what the command did; undefined when the account can't tell. */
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
 * By how many seconds a deal's stamp may run behind UTC: some brokers stamp by their own clock. Where that runs ahead, earlier
 * deals may pass for the command's, and it stays unclear.
 */
function mostBehind(account: string): number {
  const ahead = AccountClockStore.getState().ahead[account];
  return ahead === undefined ? HALF_DAY_S : Math.max(0, -aheadAt(ahead, worldTime() / 1000));
}
