import { BrokerStore } from "../../state/accounts/broker-store";
import { loadHistoryDeals } from "../../state/accounts/closed-deals";
import { accountKey } from "../../state/accounts/identity";
import { errorText } from "../../state/error-text";
import { journalApi } from "../../state/server/journal-routes";
import type { Connection } from "../../state/types";
import { steadyNow } from "../../state/when";

const DEAL_SYNC_START_DELAY_MS = 10_000;
const DEAL_SYNC_INTERVAL_MS = 60_000;
const DEAL_SYNC_FULL_DAYS = 90;
const DEAL_SYNC_RECENT_DAYS = 1;
const DEAL_SYNC_PART_SIZE = 400;
/**
 * If an account's deals were copied to the journal less than this long ago, only the deals of the last day are read.
 * One day covers the time since then, even if the broker's clock is hours ahead.
 */
const RECENT_ENOUGH_MS = 20 * 3_600_000;

export interface JournalSyncReport {
  /** The number of accounts whose deals the terminal has tried to copy to the journal. */
  konten: number;
  deals: number;
  /** The number of deals that the server didn't know yet. */
  abgelegt: number;
  fehler: string[];
}

/** For each account key: the start of the last copying that ended without an error, in ms by `steadyNow`. */
const cleanSince = new Map<string, number>();
let isRunning = false;

/** Copies this computer's MetaTrader deals to the journal every minute. Returns a function that stops the copying. */
export function startJournalDealSync(log: (line: string) => void = () => {}): () => void {
  let hasEnded = false;
  const run = async () => {
    log(lineOf(await syncMtDealsToJournal()));
    if (!hasEnded) timer = setTimeout(run, DEAL_SYNC_INTERVAL_MS);
  };
  let timer = setTimeout(run, DEAL_SYNC_START_DELAY_MS);
  return () => {
    hasEnded = true;
    clearTimeout(timer);
  };
}

function lineOf({ konten, deals, abgelegt, fehler }: JournalSyncReport): string {
  const line = `tagebuch-sync: ${konten} MT-Konten, ${deals} Deals gelesen, ${abgelegt} neu abgelegt`;
  return fehler.length > 0 ? `${line}, Fehler: ${fehler.join("; ")}` : line;
}

/**
 * Copies the deals of this computer's MetaTrader accounts to the journal once. Does nothing if they are already being
 * copied. Never rejects: errors are listed in the report.
 */
export async function syncMtDealsToJournal(): Promise<JournalSyncReport> {
  const report: JournalSyncReport = { konten: 0, deals: 0, abgelegt: 0, fehler: [] };
  if (isRunning) return report;
  isRunning = true;
  for (const connection of BrokerStore.getState().connections) {
    if (!isOfThisComputer(connection)) continue;
    report.konten += 1;
    try {
      await syncAccount(connection, report);
    } catch (error) {
      report.fehler.push(`${connection.id}: ${errorText(error)}`);
    }
  }
  isRunning = false;
  return report;
}

const isOfThisComputer = ({ local, enabled, platform }: Connection) =>
  local && enabled && (platform === "mt5" || platform === "mt4");

async function syncAccount({ id, platform }: Connection, report: JournalSyncReport): Promise<void> {
  const [began, account] = [steadyNow(), accountKey(id)];
  // After a long pause, read everything again: the computer may have slept over the weekend.
  const isRecent = began - (cleanSince.get(account) ?? Number.NEGATIVE_INFINITY) < RECENT_ENOUGH_MS;
  const tage = isRecent ? DEAL_SYNC_RECENT_DAYS : DEAL_SYNC_FULL_DAYS;
  const { rows, missing, error } = await loadHistoryDeals(id, tage);
  if (error !== null) throw new Error(error);
  // Upload the oldest deals first. If the upload breaks off, the server then has no closed trade without its opening.
  const deals = [...rows].reverse();
  report.deals += deals.length;

  const teile = Math.max(1, Math.ceil(deals.length / DEAL_SYNC_PART_SIZE));
  for (let teil = 1; teil <= teile; teil++) {
    const part = deals.slice((teil - 1) * DEAL_SYNC_PART_SIZE, teil * DEAL_SYNC_PART_SIZE);
    const truncated = missing.length > 0;
    const head = { connectionId: id, plattform: platform, tage, total: deals.length, truncated, teil, teile };
    const sent = journalApi.addDeals({ ...head, deals: part });
    // An empty part only tells the server that the account exists, so an error doesn't matter.
    const answer = await (deals.length === 0 ? sent.catch(() => null) : sent);
    report.abgelegt += Number(answer?.abgelegt) || 0;
  }
  cleanSince.set(account, began);
}
