import { worldTime } from "./when";

/** Returns a new unique id. If a command is sent twice with the same id, it is executed only once. */
export function newClientId(prefix = "ct"): string {
  try {
    return crypto.randomUUID();
  } catch {
    return `${prefix}-${worldTime().toString(36)}-${Math.random().toString(36).slice(2, 10)}`;
  }
}
