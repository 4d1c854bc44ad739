import { isRecord } from "../../../src/page-api/is-record";
import { refusalOf } from "../../../src/page-api/refusal";
import { newClientId } from "../../state/client-id";
import { textOrNull } from "../../state/numbers";
import { apiClient, idempotent } from "../../state/server/api-client";
import { type ExperienceLevel, SettingsStore } from "../../state/settings-store";
import type { Language } from "../../texts";
import type { CoachContext } from "./coach-context";

interface CoachRequest {
  /** "analyze" also for a market scan, "ask" also for the health check. */
  mode: "analyze" | "deep" | "ask";
  locale: Language;
  experienceLevel: ExperienceLevel;
  question?: string;
  history?: readonly CoachTurn[];
  context: CoachContext;
}

export interface CoachTurn {
  role: "user" | "assistant";
  content: string;
}

export interface CoachReply {
  text: string;
  /** What the reader must know of it, as keys of texts. */
  warnings: readonly string[];
}

export interface CoachLine {
  role: "user" | "coach";
  text: string;
  warnings?: readonly string[];
  /** What the coach doesn't know: positions of accounts, or markets of a scan. */
  missing?: readonly string[] | undefined;
}

const HISTORY_TURNS = 8;
const HISTORY_CHARACTERS = 2000;

/** Fails as any call of the server does, also for an answer that says nothing. */
export async function askCoach(request: Omit<CoachRequest, "locale" | "experienceLevel">): Promise<CoachReply> {
  const { locale, experienceLevel } = SettingsStore.getState();
  const { mode, ...more } = request;
  const question = { mode, locale, experienceLevel, ...more };
  // The network layer sends a question again when its line breaks. By the key the server knows it, and answers once.
  const answer = await apiClient.post("/api/ai/coach", question, idempotent(newClientId()));
  const { text, truncated, calendarSkipped } = isRecord(answer) ? answer : {};
  if (!textOrNull(text)?.trim()) throw new Error("the coach said nothing");
  const warnings = [truncated && "coach.warnTruncated", calendarSkipped && "coach.warnCalendarSkipped"];
  return { text: text as string, warnings: warnings.filter((key) => typeof key === "string") };
}

const FAILURES: ReadonlyMap<number | undefined, string> = new Map([
  [401, "coach.errAuth"],
  [429, "coach.errRate"],
  [502, "coach.errAi"],
  [503, "coach.errAi"],
]);

/** The key of what is said of a failure: no text of the server's own reaches the user. */
export const coachFailure = (error: unknown): string => FAILURES.get(refusalOf(error)?.status) ?? "coach.errUnknown";

/** The end of a conversation, for the next question in it. */
export const coachHistory = (chat: readonly CoachLine[]): CoachTurn[] =>
  chat
    .slice(-HISTORY_TURNS)
    .map(({ role, text }): CoachTurn => {
      return { role: role === "user" ? "user" : "assistant", content: text.slice(0, HISTORY_CHARACTERS) };
    })
    .filter(({ content }) => content !== "");
