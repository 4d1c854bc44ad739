import { worldTime } from "./when";

/** Returns a new unique id. The server carries out only one of several requests with the same idempotency key. */
export function newClientId(prefix = "ct"): string {
  try {
    return crypto.randomUUID();
  } catch {
    return `${prefix}-${worldTime().toString(36)}-${Math.random().toString(36).slice(2, 10)}`;
  }
}
