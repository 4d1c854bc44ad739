/** The warnings that the user has confirmed since the page was loaded. They aren't stored. */
const leverageAcknowledgements = new Set<string>();
const communityAcknowledgements = new Set<string>();

/** Increase this number when the content of the warning changes, so that all users must confirm the warning again. */
export const LEVERAGE_ACK_VERSION = 1;

/**
 * Returns the key for storing that the user has confirmed the warning about leverage at this exchange. Returns null if
 * the user or the exchange isn't known. The user must then confirm the warning every time.
 */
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

/**
 * Returns whether the user must confirm the warning about leverage ("dialog"). "frei" means that the user has confirmed
 * it since the page was loaded, and "gemerkt" means that the user has turned the warning off for good.
 */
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

/** `key` has the form "<user id>|<exchange>". */
export function isLeverageAcknowledged(key: string | null | undefined): boolean {
  return Boolean(key) && leverageAcknowledgements.has(key as string);
}

/**
 * Remembers that the user has confirmed the warning about leverage for `key` (a user and an exchange). If
 * `acknowledged` is false, forgets the confirmations for all keys.
 */
export function setLeverageAcknowledged(acknowledged: boolean, key?: string): void {
  if (!acknowledged) leverageAcknowledgements.clear();
  else if (key) leverageAcknowledgements.add(key);
}

/** Returns true if the user has accepted that the exchange wasn't tested individually. */
export function isCommunityAcknowledged(exchange: string): boolean {
  return communityAcknowledgements.has(exchange);
}

export function acknowledgeCommunityExchange(exchange: string): void {
  communityAcknowledgements.add(exchange);
}
