/** The text of whatever was thrown. */
export function messageOf(failure: unknown): string {
  const message = (failure as Error | null | undefined)?.message;
  return typeof message === "string" && message ? message : String(failure);
}
