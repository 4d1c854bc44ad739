import {
  ChartPositionsFilterStore,
  hiddenConnectionsForGroup,
  isConnectionVisible,
} from "../../chart/positions-filter-store";
import { nameOfAccount } from "../../state/accounts/account-name";
import { accountNewsNow, hasHeardOfPositions, openMtPositions } from "../../state/accounts/account-news";
import { ServerAccountsStore } from "../../state/accounts/accounts-known";
import { BrokerStore } from "../../state/accounts/broker-store";
import { createStore } from "../../state/storage/create-store";
import { wait } from "../../state/wait";
import { steadyNow } from "../../state/when";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { t } from "../../texts";
import type { OpenCommand } from "../../trading/metatrader/sending/open-commands";
import { type ToastOptions, toast } from "../../ui";
import { type CloseAllPosition, type ClosedPosition, namedTogether } from "./close-all-rules";
import { CLOSE_ALL, closePositionsBulk, resumeClosing } from "./close-positions";
import { nextBridgeAnswer, openNow, PATIENCE_MS } from "./open-now";

interface CloseAllState {
  step: "idle" | "loading" | "confirm" | "closing";
  /** The number of positions that are being closed. */
  total: number;
  /** True if the user has closed the dialog while the positions are still being closed. */
  isHidden: boolean;
}

const ASK_AGAIN_MS = 300;

const IDLE: CloseAllState = { step: "idle", total: 0, isHidden: false };

/**
 * The state of the dialog for closing all positions. If the user opens the dialog again while positions are still being
 * closed, it shows the same progress again.
 */
export const CloseAllStore = createStore<CloseAllState>(() => IDLE);
const { getState, setState: go } = CloseAllStore;

export async function askToCloseAll(): Promise<void> {
  if (getState().step !== "idle") return go({ isHidden: false });
  toast.dismiss(CLOSE_ALL);
  go({ ...IDLE, step: "loading" });
  const until = steadyNow() + PATIENCE_MS;
  for (;;) {
    await nextBridgeAnswer();
    // Stop if the user has closed the dialog while the positions were being loaded.
    if (getState().step !== "loading") return;
    const news = accountNewsNow();
    const { tradeable, silent } = openNow(news, BrokerStore.getState().connections);
    if (tradeable.length > 0) return go({ step: "confirm" });
    // No position can be closed now. But say that there are no positions only if that is certain. A position can also
    // be open while its account or its ticket number is unknown.
    const isNoneOpen = openMtPositions(news).length === 0 && hasHeardOfPositions(news);
    const isCertain = isNoneOpen && ServerAccountsStore.getState().known === "known";
    if (isCertain || steadyNow() >= until) {
      go(IDLE);
      return show(isCertain ? nothingOpen(silent) : { text: t("closeAll.loadFailed"), tone: "warning" });
    }
    // Just after the start, the accounts and their positions become known one after the other. So ask again.
    await wait(ASK_AGAIN_MS);
  }
}

const nothingOpen = (silent: readonly string[]): ToastOptions =>
  silent.length > 0
    ? { text: silentText(silent), tone: "warning" }
    : { text: [t("closeAll.noPositions"), exchangesText()].filter(Boolean).join(" "), tone: "success" };

export const putAway = (): void => go(getState().step === "closing" ? { isHidden: true } : IDLE);

/** Closes only these positions. Pass the ones that the confirmation dialog has shown to the user. */
export async function closeAll(positions: readonly CloseAllPosition[]): Promise<void> {
  if (getState().step !== "confirm") return;
  go({ step: "closing", total: positions.length });
  try {
    await closePositionsBulk(positions, tellResult);
  } finally {
    go(IDLE);
  }
}

/** Shows the outcome of closes that were still running when the page was reloaded. */
export const resumeCloseAll = { [CLOSE_ALL]: (command: OpenCommand) => resumeClosing(command, tellResult) };

const tellResult = (closed: readonly ClosedPosition[]): void => show(resultOf(closed));

export const silentText = (ids: readonly string[]): string =>
  t("closeAll.silent", { accounts: ids.map(nameOf).join(", ") });

/** Returns a text for each account with its positions, such as "EURUSD, 2 × XAUUSD · Nordwind". */
export const namesByAccount = (positions: readonly CloseAllPosition[]): string[] =>
  namedTogether(positions.map((position) => ({ position, account: nameOf(position.connectionId), message: "" })));

/** Returns a warning that names the positions which an earlier command may still be closing. */
export const unclearText = (positions: readonly CloseAllPosition[]): string =>
  t("closeAll.mayBeClosing", { positions: namesByAccount(positions).join("; ") });

/** Returns a warning about the positions that the list of positions doesn't show, or null if the list shows them all. */
export function hiddenText(positions: readonly CloseAllPosition[]): string | null {
  const group = SymbolGroupStore.getState().panelGroups.positions;
  const hidden = hiddenConnectionsForGroup(ChartPositionsFilterStore.getState(), group);
  const unseen = positions.filter(({ connectionId }) => !isConnectionVisible(hidden, connectionId));
  if (unseen.length === 0) return null;
  const accounts = new Set(unseen.map(({ connectionId }) => nameOf(connectionId)));
  return t("closeAll.hidden", { count: unseen.length, accounts: [...accounts].join(", ") });
}

/** Returns a note that positions at exchanges aren't closed, or null if there are no exchange accounts. */
export const exchangesText = (): string | null =>
  BrokerStore.getState().connections.some(({ platform }) => platform === "crypto") ? t("closeAll.exchanges") : null;

function resultOf(all: readonly ClosedPosition[]): ToastOptions {
  const of = (...results: ClosedPosition["result"][]) => all.filter(({ result }) => results.includes(result));
  const done = of("done").map((closed) => ({ ...closed, message: "" }));
  const gone = of("gone");
  const left = of("refused", "unsent", "partly");
  const unclear = of("unclear");
  const relayed = done.some(({ isRelayed }) => isRelayed) ? ` · ${t("trade.viaServer")}` : "";
  const isAllClosed = left.length + unclear.length === 0;
  if (isAllClosed && gone.length === 0)
    return { text: t("closeAll.done", { count: done.length }) + relayed, tone: "success" };
  const line = (key: string, part: readonly ClosedPosition[]) =>
    part.length > 0 ? `${t(key)}: ${namedTogether(part).join("; ")}` : [];
  return {
    text: [
      t("closeAll.partial", { ok: done.length, total: all.length }) + relayed,
      line("closeAll.notClosed", left),
      line("closeAll.unclear", unclear),
      line("closeAll.gone", gone),
      line("closeAll.closed", done),
    ]
      .flat()
      .join("\n"),
    tone: isAllClosed ? "success" : "warning",
    // Keep the message until the user closes it, because it may name positions that are still open.
    duration: null,
  };
}

/** Shows the message in the positions panel, or over the page if that panel isn't visible. */
const show = (message: ToastOptions): void => void toast.show({ ...message, id: CLOSE_ALL, place: "positions" });

const nameOf = (id: string) => nameOfAccount(id, id);
