import type { Connection } from "../types";
import { isCurrent } from "./account-figures";
import type { AccountNews } from "./account-news";

/** Accounts whose current positions are unknown. The value is the age of the last known list in ms, if there is one. */
export type SilentAccounts = ReadonlyMap<string, number | undefined>;

/**
 * Returns all MetaTrader accounts whose current positions are unknown. This includes accounts that are missing in
 * `connections`, if their last known positions are still shown.
 */
export function silentAccounts(
  { positions, now }: Pick<AccountNews, "positions" | "now">,
  connections: readonly Connection[],
): SilentAccounts {
  const listed = connections.filter(({ platform, enabled }) => platform !== "crypto" && enabled).map(({ id }) => id);
  const holding = [...positions].filter(([, { rows }]) => rows.length > 0).map(([id]) => id);
  const silent = [...new Set([...holding, ...listed])].flatMap((id): [string, number | undefined][] => {
    const receivedAt = positions.get(id)?.receivedAt;
    return isCurrent(receivedAt, now) ? [] : [[id, receivedAt === undefined ? undefined : now - receivedAt]];
  });
  return new Map(silent);
}
