import type { Answer } from "../../http";
import { text } from "../routes";
import { TradeRefusal } from "./refusal";

type Body = Record<string, unknown>;

/** Carries each key out once and remembers what came of it, so that a repeated request changes nothing. */
export class KeyedCommands {
  private readonly done = new Map<string, { body: string; answer: Answer }>();

  run(owner: string, header: unknown, body: Body, execute: (key: string) => Body): Answer {
    const key = text(header);
    if (!key) return new TradeRefusal("idempotency_key_required").answer;
    const asText = JSON.stringify(body);
    const before = this.done.get(`${owner} ${key}`);
    if (before) return before.body === asText ? replayOf(before.answer) : refusedKey();
    const answer = answered(() => ({ body: { ok: true, ...execute(key), replay: false } }));
    this.done.set(`${owner} ${key}`, { body: asText, answer });
    return answer;
  }
}

/** A refusal becomes the answer that tells it. */
export function answered(route: () => Answer): Answer {
  try {
    return route();
  } catch (error) {
    if (error instanceof TradeRefusal) return error.answer;
    throw error;
  }
}

const refusedKey = () => new TradeRefusal("idempotency_key_conflict", 409).answer;

/** A refused command is not tried again: the repeated answer says so, with a status of 200. */
function replayOf({ status = 200, body }: Answer): Answer {
  return { body: { ...(body as Body), ...(status === 200 ? {} : { ok: false }), replay: true } };
}
