import { useEffect } from "react";
import { accountNewsNow, followAccounts } from "../../state/accounts/account-news";
import { BrokerStore } from "../../state/accounts/broker-store";
import { loadHistoryDeals } from "../../state/accounts/closed-deals";
import { isLocalMtConnection } from "../../state/accounts/connection-rules";
import { createStore } from "../../state/storage/create-store";
import { forgetWithPanel } from "../../state/trade-route/forget-panel";
import type { Connection } from "../../state/types";
import { useAppVersion } from "../../state/use-host-value";
import { type Lookup, t } from "../../texts";
import { buildCoachContext, type CoachContext, shownMarket } from "./coach-context";
import { coachDealRows, type ReviewStats, reviewStats, sentDeals } from "./coach-deals";
import { type CoachAnswer, type CoachOption, type GradeCard, readCoachAnswer, readGradeCard } from "./coach-reply";
import { askCoach, type CoachLine, type CoachReply, type CoachTurn, coachFailure, coachHistory } from "./coach-request";
import { collectScan, type ScanScope, scanSymbols } from "./market-scan";

export interface Review {
  account: Connection;
  stats: ReviewStats;
  /** The currency of the account. Null if it isn't known. */
  currency: string | null;
  /** Null if the coach answered in plain text. */
  card: GradeCard | null;
  text: string;
  warnings: readonly string[];
}

interface CoachState {
  /** The kind of request that is running. Only one request runs at a time. */
  busy: "review" | "chat" | null;
  /** The number of symbols whose data a market scan is loading at the moment. */
  collecting: number;
  review: Review | null;
  /** The text key of an error message. */
  failure: string | null;
  chat: readonly CoachLine[];
  /** The user's last question. A market scan sends this question again, together with data about many symbols. */
  question: string;
  options: readonly CoachOption[];
  actions: readonly string[];
}

const NOTHING: CoachState = {
  busy: null,
  collecting: 0,
  review: null,
  failure: null,
  chat: [],
  question: "",
  options: [],
  actions: [],
};

/**
 * The conversation. It isn't part of the panel, so that an answer also arrives while the panel is minimised or moves to
 * another layout. Closing the panel deletes the conversation.
 */
const CoachStore = createStore(() => NOTHING);
const change = (news: Partial<CoachState>) => CoachStore.setState(news);
/** Aborted when the user closes the panel. */
let panel = new AbortController();
forgetWithPanel((panelId) => {
  if (panelId !== "coach") return;
  panel.abort();
  panel = new AbortController();
  change(NOTHING);
});

const REVIEW_DAYS = { analyze: 30, deep: 90 };
const LOG_LINES = 60;

const SCOPE_TEXTS: Record<ScanScope, string> = {
  all: "coach.scanAll",
  favorites: "coach.scanFavorites",
  exchange: "coach.scanExchange",
  chart: "coach.scanChart",
};
export const optionLabel = (t: Lookup, option: CoachOption): string =>
  option.kind === "scan" ? t(SCOPE_TEXTS[option.scope]) : option.label;

type Ask = <T>(ask: () => Promise<T>) => Promise<T>;
type Answer = CoachAnswer & Pick<CoachReply, "warnings"> & Pick<CoachLine, "missing">;

export function useCoach() {
  const state = CoachStore();
  const appVersion = useAppVersion();
  // Account data is only loaded while there is a subscriber, so subscribe while the panel is open.
  useEffect(() => followAccounts(() => {}), []);

  /**
   * Runs `work`, unless an earlier `work` is still running. `work` must never throw, and must send all requests through
   * `ask`. Once the panel is closed, `ask` sends nothing more: nobody would read the answer, so the user's positions
   * shouldn't be sent needlessly.
   */
  const run = async (
    begin: Partial<CoachState> & Pick<CoachState, "busy">,
    work: (ask: Ask) => Promise<Partial<CoachState>>,
  ) => {
    if (CoachStore.getState().busy) return;
    const { signal } = panel;
    change({ failure: null, ...begin });
    const news = await work(askUntil(signal));
    if (!signal.aborted) change({ ...news, busy: null, collecting: 0 });
  };

  const startReview = (mode: keyof typeof REVIEW_DAYS) => {
    const { activeBroker } = BrokerStore.getState();
    if (!activeBroker) return;
    const { id } = activeBroker;
    void run({ busy: "review" }, async (ask) => {
      const history = await ask(() => loadHistoryDeals(id, REVIEW_DAYS[mode]));
      if (history.error !== null)
        return { failure: isLocalMtConnection(activeBroker) ? "history.error" : "history.elsewhere" };
      const deals = coachDealRows(id, history.rows);
      if (deals.length === 0) return { failure: "coach.noDeals" };
      try {
        const seen = await ask(() => buildCoachContext(appVersion, activeBroker));
        const context = { ...seen.context, deals: sentDeals(deals) };
        const { text, warnings } = await ask(() => askCoach({ mode, context }));
        const card = mode === "analyze" ? readGradeCard(text) : null;
        const currency = accountNewsNow().summaries.get(id)?.currency ?? null;
        const stats = reviewStats({ rows: deals, missing: [...history.missing, ...seen.missing] });
        return { review: { account: activeBroker, stats, currency, card, text, warnings } };
      } catch (error) {
        return { failure: coachFailure(error) };
      }
    });
  };

  /** Adds the user's text to the chat, and then the coach's answer or an error message. */
  const talk = (line: string, answer: (ask: Ask, history: readonly CoachTurn[]) => Promise<Answer>) => {
    const history = coachHistory(state.chat);
    const asked: readonly CoachLine[] = [...state.chat, { role: "user", text: line }];
    void run({ busy: "chat", chat: asked, options: [], actions: [] }, async (ask) => {
      const say = (text: string, more: Pick<CoachLine, "warnings" | "missing"> = {}) => [
        ...asked,
        { role: "coach", text, ...more } as const,
      ];
      try {
        const { text, options, actions, warnings, missing } = await answer(ask, history);
        const hasOffer = options.length + actions.length > 0;
        const said = text || (hasOffer ? "" : t("coach.errUnknown"));
        return { chat: said || warnings.length > 0 ? say(said, { warnings, missing }) : asked, options, actions };
      } catch (error) {
        return { chat: say(t(coachFailure(error))) };
      }
    });
  };

  /** Sends a question. Returns false if the question is empty or another request is running. */
  const question = (text: string): boolean => {
    const trimmed = text.trim();
    if (trimmed === "" || CoachStore.getState().busy) return false;
    change({ question: trimmed });
    talk(trimmed, async (ask, history) => {
      const { context, missing } = await ask(() => buildCoachContext(appVersion));
      return { ...answerOf(await ask(() => askCoach({ mode: "ask", question: trimmed, history, context }))), missing };
    });
    return true;
  };

  const checkHealth = () =>
    talk(t("coach.diagButton"), async (ask, history) => {
      const [logTail, seen] = await Promise.all([ask(readLog), ask(() => buildCoachContext(appVersion))]);
      const context: CoachContext = { ...seen.context, diagnostics: { logTail } };
      const request = { mode: "ask", question: t("coach.diagQuestion"), history, context } as const;
      const answer = answerOf(await ask(() => askCoach(request)));
      // A market scan sends the user's last question again. So don't offer a scan if there was no question.
      return { ...answer, options: answer.options.filter(({ kind }) => state.question !== "" || kind !== "scan") };
    });

  /** Asks the last question again, together with data about many symbols. */
  const scan = (scanScope: ScanScope, label: string) => {
    const text = state.question;
    if (text === "") return;
    talk(label, async (ask, history) => {
      const market = shownMarket();
      const symbols = scanSymbols(scanScope, market.symbol);
      change({ collecting: symbols.rows.length });
      const { rows: found, missing } = await ask(() => collectScan(symbols));
      change({ collecting: 0 });
      if (found.length === 0) return { text: t("coach.scanEmpty"), options: [], actions: [], warnings: [] };
      const context: CoachContext = { ...market, scanScope, scan: found };
      return { ...answerOf(await ask(() => askCoach({ mode: "analyze", question: text, history, context }))), missing };
    });
  };

  return {
    ...state,
    startReview,
    question,
    checkHealth,
    choose: (option: CoachOption) =>
      option.kind === "scan" ? scan(option.scope, optionLabel(t, option)) : question(option.label),
    forgetActions: () => change({ actions: [] }),
  };
}

/**
 * Returns a function that sends a request while the panel is open. Once the panel is closed, the function sends
 * nothing, and its promise never settles.
 */
const askUntil =
  (closed: AbortSignal): Ask =>
  (ask) =>
    closed.aborted ? new Promise(() => {}) : ask();

const answerOf = ({ text, warnings }: CoachReply): Answer => ({ ...readCoachAnswer(text), warnings });

/** Returns the last lines of the program's log, or none if the log can't be read. */
async function readLog(): Promise<string[]> {
  const lines = await window.terminal?.app.logsTail(LOG_LINES).catch(() => []);
  return Array.isArray(lines) ? lines : [];
}
