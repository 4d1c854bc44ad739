/*
 * Answers two POST routes without any model: coaching questions get queued or fixed German texts,
 * and forecasts are computed from the candles in the request. A coaching call first looks for an
 * earlier answer under its idempotency key, and only a new one is checked, recorded in `asked` and
 * answered from `next` or by `ownWords`. These lists and the stored answers belong to one
 * `createAiCoach` call, while `forecast` keeps no state.
 */
import type { Answer } from "../http";
import { type Call, type Routes, refuse, text } from "./routes";

/** Simulates the server's two AI models: one forecasts prices, the other answers questions. */
export interface AiCoach {
  readonly routes: Routes;
  /** All questions that were asked, the newest last. */
  readonly asked: readonly Record<string, unknown>[];
  /** The next answers, each as a text or as the whole record. While the list is empty, default answers are sent. */
  readonly next: (string | Record<string, unknown>)[];
}

type Row = Record<string, unknown>;
const rowsOf = (value: unknown): Row[] => (Array.isArray(value) ? (value as Row[]) : []);

const MIN_BARS = 60;
const CARD_LINES = {
  strengths: ["Gewinne werden laufen gelassen.", "Jeder Trade hatte einen Stop."],
  weaknesses: ["Nach Verlusten steigt die Grösse."],
  tips: ["Lege die Grösse vor dem Einstieg fest.", "Mach nach zwei Verlusten eine Pause."],
};

export function createAiCoach(): AiCoach {
  const asked: Record<string, unknown>[] = [];
  const next: AiCoach["next"] = [];
  const answers = new Map<string, Answer>();

  /** Returns the first answer again if a question is repeated with the same key, so the model isn't asked twice. */
  function coach(call: Call): Answer {
    const key = text(call.request.headers["x-idempotency-key"]);
    const answer = answers.get(key) ?? ask(call);
    // Refusals are stored too, so a repeated key returns them without checking the new body. An
    // empty key is never stored, so each such question is answered afresh.
    if (key) answers.set(key, answer);
    return answer;
  }

  function ask({ body }: Call): Answer {
    const { mode, question, context } = body;
    if (!["analyze", "deep", "ask"].includes(text(mode)) || typeof context !== "object" || context === null)
      return refuse(400, "invalid_body");
    if (mode === "ask" && !text(question)) return refuse(400, "question_required");
    // Refused and repeated questions don't get this far, so they neither appear in `asked` nor use
    // up an entry of `next`.
    asked.push(body);
    const given = next.shift() ?? ownWords(text(mode), context as Row);
    const reply = typeof given === "string" ? { text: given } : given;
    // `reply` is spread last, so a queued record can override both flags.
    return { body: { truncated: false, calendarSkipped: false, ...reply } };
  }

  return {
    routes: { "POST /api/ai/coach": coach, "POST /api/bridge/predictions": forecast },
    asked,
    next,
  };
}

function ownWords(mode: string, { symbol, timeframe, charts, scan, deals, diagnostics }: Row): string {
  // The order of the checks matters: a scan or diagnostics in the context decides the answer
  // whatever the mode is.
  if (scan) {
    const names = rowsOf(scan).map((entry) => entry.symbol);
    return `Ich habe ${names.length} Märkte verglichen: ${names.join(", ")}. Am ruhigsten läuft ${names[0]}.`;
  }
  if (diagnostics) return "Im Protokoll steht nichts Auffälliges. Die Verbindungen arbeiten.";
  if (mode === "deep") return `Über ${rowsOf(deals).length} Trades: Vormittags gewinnst du öfter als am Abend.`;
  if (mode === "analyze") {
    const summary = `${rowsOf(deals).length} Trades, mit ruhiger Hand geführt.`;
    // The card is JSON inside a Markdown code fence, so a reader has to unwrap it before parsing.
    return `\`\`\`json\n${JSON.stringify({ grade: 7, summary, ...CARD_LINES })}\n\`\`\``;
  }
  const bars = rowsOf(rowsOf(charts)[0]?.candles) as unknown as number[][];
  const seen = bars.length > 0 ? `${bars.length} Kerzen, zuletzt ${bars.at(-1)?.[4]}` : "keine Kerzen";
  return [
    `Ich sehe ${symbol} auf ${timeframe}: ${seen}.`,
    "Der Kurs läuft seitwärts. Ich würde auf einen Ausbruch mit Volumen warten.",
    `AKTIONEN: chart.open:${symbol}:H4 | panels.toggleCalendar`,
    "OPTIONEN: scan_favorites | Wo läge ein sinnvoller Stop?",
  ].join("\n");
}

/** Returns a forecast that continues the average price change of the given candles. */
function forecast({ body }: Call) {
  const closes = rowsOf(body.bars).map(({ c }) => Number(c));
  const lastClose = closes.at(-1);
  // With at least 60 closes there are at least 59 moves, so the averages below never divide by
  // zero.
  if (lastClose === undefined || closes.length < MIN_BARS) return { body: { reason: "not_enough_bars" } };
  // `slice(1)` shifts the index by one, so `closes[at]` is the close before `close`: 100, 102, 101
  // gives 2 and -1.
  const moves = closes.slice(1).map((close, at) => close - (closes[at] ?? close));
  // A missing, zero or non-numeric horizon counts as 1.
  const horizon = Number(body.horizon) || 1;
  const drift = (moves.reduce((sum, move) => sum + move, 0) / moves.length) * horizon;
  // The drift grows with the horizon, the spread only with its square root. With a mean square
  // move of 2.5 and a horizon of 4, the spread is √10, about 3.16.
  const spread = Math.sqrt((moves.reduce((sum, move) => sum + move * move, 0) / moves.length) * horizon);
  const expected = lastClose + drift;
  return {
    body: {
      forecast: {
        expected,
        lower: expected - spread,
        upper: expected + spread,
        lastClose,
        confidence: 64,
        backend: "Kestrova Trend 2",
      },
    },
  };
}
