/**
 * The outcome of a command, on any account:
 * - "done": the command was carried out.
 * - "partly": only a part of the command was carried out. The rest will not follow.
 * - "refused": the command was rejected for a known reason, so nothing was done.
 * - "unclear": the command may have been carried out, or may still be carried out. Use this if you can't be certain.
 * - "unsent": the command never reached the broker or exchange.
 */
export type CommandResult = "done" | "partly" | "refused" | "unclear" | "unsent";

export interface CommandOutcome {
  result: CommandResult;
  /** Shown to the user unchanged. */
  message: string;
}
