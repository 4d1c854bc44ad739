import { worldTime } from "./when";

/** A fresh id for every order, close or change: the same one sent twice is executed once. */
export function newClientId(prefix = "ct"): string {
  try {
    return crypto.randomUUID();
  } catch {
    return `${prefix}-${worldTime().toString(36)}-${Math.random().toString(36).slice(2, 10)}`;
  }
}
