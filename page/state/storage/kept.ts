/**
 * Who uses a stored entry:
 * - "user": one user, on all computers. The settings sync copies the entry.
 * - "userHere": one user, on this computer. The settings sync doesn't copy the entry.
 * - "commands": the same as "userHere", for commands whose outcome isn't known yet.
 * - "computer": everyone who signs in on this computer.
 * - "eachUser": every user has a part of the entry. The settings sync copies only the part of the current user.
 */
type For = "user" | "userHere" | "commands" | "computer" | "eachUser";

/** All keys that the page stores. A name that ends in a dot or colon stands for all keys that begin with it. */
export const KEPT = {
  "brantel-terminal-settings-v1": "user",
  "brantel-symbol-groups-v1": "user",
  "brantel-chart-tools-v1": "user",
  "brantel-chart-prefs-v1": "user",
  "brantel-chart-design-v1": "user",
  "brantel-indicators-v1": "user",
  "brantel-zones-v1": "user",
  "brantel-footprint-v1": "user",
  "brantel-profil-overlay-v1": "user",
  "brantel-positionen-v1": "user",
  "brantel-liq-blasen-v1": "user",
  "brantel-zyklus-v1": "user",
  "brantel-druck-kerzen-v1": "user",
  "brantel-orderflow-v1": "user",
  "brantel-order-size-units-v1": "user",
  "brantel-chart-handel-v1": "user",
  "kestrova-maker-einstieg-v1": "user",
  "kestrova-tranchen-v1": "user",
  "brantel-fensterposition-v1": "user",
  "kestrova-kalenderbanner-mini": "user",

  // Each of these entries has its own copy on the server. Exception: the saved layouts, which aren't synced.
  "brantel-drawings-v2": "userHere",
  "brantel-favorites-v1": "userHere",
  "brantel-alerts-v1": "userHere",
  "brantel-terminal-workspace-v1": "userHere",
  "brantel-saved-layouts-v1": "userHere",
  // These entries contain ids of MetaTrader accounts. On another computer, the same id can mean another account.
  "brantel-trade-wahl-v1": "userHere",
  "brantel-trade-source-v1": "userHere",
  "brantel-account-clocks-v1": "userHere",
  "brantel-broker-names-v1": "userHere",
  "brantel-broker-aufgeloest-v1": "userHere",
  "brantel-terminal-chart-positions-filter-v1": "userHere",
  // Each computer loads the rules of trading pairs by itself. It also has its own list of the news countdowns that the
  // user has closed, and its own number of countdowns to show.
  "brantel-pair-rules-v1": "userHere",
  "brantel-terminal-dismissed-news-events": "userHere",
  "brantel-terminal-news-display-count": "userHere",
  // The size of the next order from a chart, and each panel's choice of spot or futures.
  "brantel.chartorder.menge.": "userHere",
  "cryptoTrade.markt:": "userHere",
  "tpsl-unclear:": "commands",
  "terminal.user-mark.open-commands": "commands",
  "terminal.user-mark.open-exchange-commands": "commands",
  "terminal.user-mark.open-maker-runs": "commands",
  // The client ids of placed orders, and the names and identities of the accounts.
  "terminal.user-mark.placed-orders": "userHere",
  "terminal.user-mark.account-names": "userHere",
  "terminal.user-mark.accounts": "userHere",
  // All other entries with this prefix, such as the values that were last in sync with the server (see `copy-base.ts`).
  "terminal.user-mark.": "userHere",

  "brantel-broker-wahl-v1": "eachUser",

  "brantel-terminal-dismissed-update-versions": "computer",
  "terminal.whale-confirmations": "computer",
  "wal.chart.anzeige": "computer",
  "terminal.heatmap.": "computer",
  "terminal.liqmap.source": "computer",
  "terminal.liq.view": "computer",
  // The user whose data the stores use now.
  "terminal.storage-owner": "computer",
  // Exists only while a sign-in isn't complete.
  "terminal.new-session": "computer",
  // The data of users who were signed in before. It is restored when they sign in again (see `user-storage.ts`).
  "terminal.aside.": "computer",
} as const satisfies Record<string, For>;

type Row = keyof typeof KEPT;
type Family = Extract<Row, `${string}.` | `${string}:`>;

/** The keys that a store may use: only full names, no prefixes. */
export type StoreKey = Exclude<Row, Family>;
/** The keys that may be written. Add each new key to `KEPT`: code that writes any other key doesn't compile. */
export type KeptKey = StoreKey | `${Family}${string}`;

const FAMILIES = (Object.keys(KEPT) as Row[]).filter((row) => /[.:]$/.test(row));

function keptFor(key: string): For {
  const row = Object.hasOwn(KEPT, key) ? (key as Row) : FAMILIES.find((family) => key.startsWith(family));
  if (row) return KEPT[row];
  // An unknown key comes from a later version of the program. With one of these prefixes, it probably contains data of
  // the user. All other unknown keys count as data of the computer.
  return /^(brantel|kestrova)-/.test(key) ? "user" : "computer";
}

/** True if the entry contains the data of one user only. */
export const belongsToUser = (key: string): boolean => ["user", "userHere", "commands"].includes(keptFor(key));

/** True if the entry contains commands whose outcome isn't known yet. */
export const holdsCommands = (key: string): boolean => keptFor(key) === "commands";

/** True if the settings sync copies the entry, or a part of it. */
export const travels = (key: string): boolean => ["user", "eachUser"].includes(keptFor(key));
