/**
 * What became of a command, on whatever account:
 * - "done": carried out.
 * - "partly": carried out in part, and over.
 * - "refused": turned down by who should carry it out, for a known reason. Nothing was done.
 * - "unclear": it may have been carried out, or may still be. Whatever isn't known for certain is this.
 * - "unsent": it never got to who should carry it out.
 */
export type CommandResult = "done" | "partly" | "refused" | "unclear" | "unsent";

export interface CommandOutcome {
  result: CommandResult;
  /** For the user, as it is. */
  message: string;
}
