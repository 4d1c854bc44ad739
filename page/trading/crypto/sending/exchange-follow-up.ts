import { isRecord } from "../../../../src/page-api/is-record";
import { startLimit } from "../../../../src/page-api/limit";
import { accountKey } from "../../../state/accounts/identity";
import { keepAsking } from "../../../state/poll";
import type { CryptoPlanOrder } from "../../../state/server/crypto-types";
import { LIST_LAG_MS } from "../../../state/server/list-lag";
import { steadyNow } from "../../../state/when";
import { storedCommands } from "../../commands/stored-commands";
import { plansOf } from "../pair/pair-facts";
import { readCryptoPositions } from "../positions/positions-feed";
import { accountOf, type CancelCommand, type ExchangeCommand, runExchangeCommand } from "./exchange-commands";
import { type Before, heldBeside, isNewStop, type LearnedOfExchange, type NewStop, traceOf } from "./order-traces";

/**
 * A command that isn't finished: its outcome isn't known yet, or a second command must follow. If the command cancels
 * an old stop, `newStop` describes the stop that replaces it.
 */
export interface OpenExchangeCommand extends Before {
  command: ExchangeCommand;
  /**
   * The `accountKey` of the account that got the command. The outcome can't be checked while another account is
   * connected, because the exchange then sends the data of that account.
   */
  of?: string | undefined;
  /** The panel that sent the command. */
  panelId: string;
  /** When the command was sent: a UTC time in ms, from `worldTime`. */
  at: number;
  /** Only set for a new stop: the command that cancels the old one. It is sent once the exchange has the new stop. */
  replaces?: CancelCommand | undefined;
}

// Declare this before the store, because the store reads the stored commands as soon as it is created.
const KINDS: readonly unknown[] = [
  "order",
  "plan",
  "cancel",
  "cancelPlan",
  "leverage",
  "movePlan",
  "deletePlan",
] satisfies ExchangeCommand["kind"][];

const stored = storedCommands<OpenExchangeCommand>("terminal.user-mark.open-exchange-commands", repaired);

/** All commands that aren't finished (see `OpenExchangeCommand`), by the key with which each command is sent. */
export const openExchangeCommands = {
  ...stored,
  note: (key: string, open: OpenExchangeCommand): void =>
    stored.note(key, { ...open, of: accountKey(accountOf(open.command.request.exchange)) }),
};

/**
 * If the exchange still doesn't know the command this long after the checks began, the command never arrived. An order
 * can arrive up to a minute after its request has ended. And after a reload, the request of the last page may still run
 * for some seconds.
 */
const SETTLED_MS = 75_000;

/**
 * Checks a command until its outcome is known, and then calls `tell`. Only one kind of command is sent again: the
 * cancel of a stop that was replaced, because otherwise the old stop would stay at the exchange. Returns a function
 * that ends the checks.
 */
export function followExchangeCommand(key: string, tell: (learned: LearnedOfExchange) => void): () => void {
  let isSettled = false;
  let endWait = () => {};
  const waitAnew = () => {
    endWait();
    isSettled = false;
    endWait = startLimit(SETTLED_MS, () => {
      isSettled = true;
    });
  };
  waitAnew();
  /** Since when all checks have found no effect of the command, as a `steadyNow` time. */
  let noEffectSince = Number.POSITIVE_INFINITY;
  const look = async (): Promise<LearnedOfExchange | null> => {
    const open = openExchangeCommands.get(key);
    const isOthers = open?.of !== undefined && open.of !== accountKey(accountOf(open.command.request.exchange));
    if (!open || isOthers) return null;
    const { command, newStop } = open;
    const trace = await traceOf(command, key, open);
    if (typeof trace === "object") return trace;
    // An order may be filled just before a check, and the account may show the fill late.
    noEffectSince = trace === "none" ? Math.min(noEffectSince, steadyNow()) : Number.POSITIVE_INFINITY;
    const hasNoEffect = steadyNow() - noEffectSince >= LIST_LAG_MS;
    if (newStop && command.kind === "cancelPlan" && (await mayGo(command, newStop))) {
      await runExchangeCommand(command, key);
      waitAnew();
    } else if (hasNoEffect && isSettled) return { what: "didNotRun" };
    throw new Error("not known yet");
  };
  const endAsking = keepAsking(look, (learned) => {
    endWait();
    if (learned) tell(learned);
  });
  return () => {
    endWait();
    endAsking();
  };
}

/** Returns true if the command cancels a replaced stop. Such a cancel is repeated until the old stop is gone. */
export const isOldStop = ({ command, newStop }: Pick<OpenExchangeCommand, "command" | "newStop">): boolean =>
  command.kind === "cancelPlan" && newStop !== undefined;

/**
 * Returns true if the old stop may be cancelled. The old stop must stay if the new one doesn't exist, or if the user
 * has changed the old one since. It must also stay if the position has grown, because the new stop doesn't cover all of
 * it.
 */
async function mayGo({ request }: CancelCommand, newStop: NewStop): Promise<boolean> {
  const { request: stop, held } = newStop;
  const { exchange, symbol } = stop;
  if (held !== undefined) {
    const now = heldBeside(stop, await readCryptoPositions(exchange));
    if (now === undefined || now > held) return false;
  }
  const plans = await plansOf(exchange, symbol);
  const triggerIn = (list: readonly CryptoPlanOrder[]) =>
    Number(list.find(({ orderId }) => String(orderId) === request.orderId)?.triggerPrice);
  return triggerIn(plans) === triggerIn(newStop.before) && plans.some((plan) => isNewStop(plan, newStop));
}

/**
 * Call when the exchange has the stop `next`, which replaces the stop `moved`. If `moved` had itself replaced an older
 * stop that isn't cancelled yet, `next` now counts as the replacement of the older stop, too. Otherwise, the older stop
 * would never be cancelled, because a stop is only cancelled while its replacement exists.
 */
export function passOnOldStops(moved: CryptoPlanOrder, next: NewStop): void {
  for (const [key, { newStop }] of Object.entries(openExchangeCommands.store.getState().commands))
    if (newStop?.request.exchange === next.request.exchange && isNewStop(moved, newStop))
      openExchangeCommands.change(key, { newStop: next });
}

function repaired(entry: unknown): OpenExchangeCommand | undefined {
  if (!isRecord(entry) || !isRecord(entry.command) || !isRecord(entry.command.request)) return undefined;
  const { symbol, exchange } = entry.command.request;
  const areTexts = [symbol, exchange, entry.panelId].every((text) => typeof text === "string");
  const { newStop } = entry;
  if (newStop !== undefined && !(isRecord(newStop) && isRecord(newStop.request) && Array.isArray(newStop.before)))
    return undefined;
  return areTexts && typeof entry.at === "number" && KINDS.includes(entry.command.kind)
    ? (entry as unknown as OpenExchangeCommand)
    : undefined;
}
