/** What the user confirmed in this run; nothing of it is stored. */
const leverageAcknowledgements = new Set<string>();
const communityAcknowledgements = new Set<string>();

/** Raised when the warning says something new: then everybody reads it again. */
export const LEVERAGE_ACK_VERSION = 1;

/** Null without a user or an exchange: then nothing can be remembered. */
export function leverageAckKey(userId: unknown, exchange: unknown): string | null {
  const [user, name] = [userId, exchange].map((id) => (typeof id === "string" ? id.trim() : ""));
  return user && name ? `${user}|${name}` : null;
}

export function isLeverageAckRemembered(
  dismissed: Readonly<Record<string, number>> | null | undefined,
  userId: unknown,
  exchange: unknown,
  version = LEVERAGE_ACK_VERSION,
): boolean {
  const key = leverageAckKey(userId, exchange);
  return key !== null && dismissed?.[key] === version;
}

/** "frei": confirmed in this run. "gemerkt": confirmed for good. "dialog": he must be asked. */
export function leverageAckMode(
  acknowledgedNow: boolean,
  dismissed: Readonly<Record<string, number>> | null | undefined,
  userId: unknown,
  exchange: unknown,
  version = LEVERAGE_ACK_VERSION,
): "frei" | "gemerkt" | "dialog" {
  if (leverageAckKey(userId, exchange) === null) return "dialog";
  if (acknowledgedNow) return "frei";
  return isLeverageAckRemembered(dismissed, userId, exchange, version) ? "gemerkt" : "dialog";
}

/** The key is "<user id>|<exchange>". */
export function isLeverageAcknowledged(key: string | null | undefined): boolean {
  return Boolean(key) && leverageAcknowledgements.has(key as string);
}

/** False forgets every key. */
export function setLeverageAcknowledged(acknowledged: boolean, key?: string): void {
  if (!acknowledged) leverageAcknowledgements.clear();
  else if (key) leverageAcknowledgements.add(key);
}

/** Whether the user accepted that the exchange is tested by the community only. */
export function isCommunityAcknowledged(exchange: string): boolean {
  return communityAcknowledgements.has(exchange);
}

export function acknowledgeCommunityExchange(exchange: string): void {
  communityAcknowledgements.add(exchange);
}
