/** What the user confirmed in this run; nothing of it is stored. */
const leverageAcknowledgements = new Set<string>();
const communityAcknowledgements = new Set<string>();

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
