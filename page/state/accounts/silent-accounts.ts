import type { Connection } from "../types";
import { isCurrent } from "./account-figures";
import type { AccountNews } from "./account-news";

/** By id, and for how long: what these accounts hold now, nobody knows. Undefined for one that has never told. */
export type SilentAccounts = ReadonlyMap<string, number | undefined>;

/** MetaTrader accounts of the user's that don't tell their positions, and those that are gone with positions left in the list. */
export function silentAccounts(
  { positions, now }: Pick<AccountNews, "positions" | "now">,
  connections: readonly Connection[],
): SilentAccounts {
  const listed = connections.filter(({ platform, enabled }) => platform !== "crypto" && enabled).map(({ id }) => id);
  const holding = [...positions].filter(([, { rows }]) => rows.length > 0).map(([id]) => id);
  const silent = [...new Set([...holding, ...listed])].flatMap((id): [string, number | undefined][] => {
    const toldAt = positions.get(id)?.toldAt;
    return isCurrent(toldAt, now) ? [] : [[id, toldAt === undefined ? undefined : now - toldAt]];
  });
  return new Map(silent);
}
