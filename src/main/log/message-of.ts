/** Returns the message of an error, or any other thrown value as a string. */
export function messageOf(failure: unknown): string {
  const message = (failure as Error | null | undefined)?.message;
  return typeof message === "string" && message ? message : String(failure);
}
