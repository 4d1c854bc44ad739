/** What came between the terminal and the whale service. */
export class WhaleError extends Error {
  constructor(
    message: string,
    /** Of the service's answer; null when there was none. */
    readonly status: number | null,
    /** What was asked for may have been done all the same. */
    readonly isUnclear = false,
  ) {
    super(message);
  }
}

export const isUnreachable = (error: unknown): boolean => error instanceof WhaleError && error.status === null;

export const messageOf = (error: unknown): string =>
  (error instanceof Error && error.message) || "Wal-Dienst nicht erreichbar";
