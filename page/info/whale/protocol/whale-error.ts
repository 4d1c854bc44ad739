/** An error in a request to the whale service. */
export class WhaleError extends Error {
  constructor(
    message: string,
    /** The HTTP status of the answer. Null if there was no answer. */
    readonly status: number | null,
    /** True if the request may have been carried out despite the error. */
    readonly isUnclear = false,
  ) {
    super(message);
  }
}

export const isUnreachable = (error: unknown): boolean => error instanceof WhaleError && error.status === null;

export const messageOf = (error: unknown): string =>
  (error instanceof Error && error.message) || "Wal-Dienst nicht erreichbar";
