import type { Answer } from "../../http";
import { text } from "../routes";
import { TradeRefusal } from "./refusal";

type Body = Record<string, unknown>;

/** Executes each idempotency key only once and stores the answer, so a repeated request changes nothing. */
export class KeyedCommands {
  private readonly done = new Map<string, { body: string; answer: Answer }>();

  run(owner: string, header: unknown, body: Body, execute: (key: string) => Body): Answer {
    const key = text(header);
    if (!key) return new TradeRefusal("idempotency_key_required").answer;
    const asText = JSON.stringify(body);
    const before = this.done.get(`${owner} ${key}`);
    if (before) return before.body === asText ? replayOf(before.answer) : refusedKey();
    const answer = answered(() => ({ body: execute(key) }));
    this.done.set(`${owner} ${key}`, { body: asText, answer });
    return answer;
  }
}

/** Runs a route. If the route throws a `TradeRefusal`, returns the refusal's error answer. */
export function answered(route: () => Answer): Answer {
  try {
    return route();
  } catch (error) {
    if (error instanceof TradeRefusal) return error.answer;
    throw error;
  }
}

const refusedKey = () => new TradeRefusal("idempotency_key_conflict", 409).answer;

/** Returns the first answer again, always with status 200. If the command was rejected, the answer has `ok: false`. */
function replayOf({ status = 200, body }: Answer): Answer {
  const told = body as Body;
  if (status !== 200) return { body: { ...told, ok: false } };
  return { body: "replay" in told ? { ...told, replay: true } : told };
}
