/**
 * For whom something is kept: the user on all his computers, as the copy of his settings takes it along; the user on this
 * computer, for what means something else elsewhere or has a copy of its own; or this computer, whoever signs in.
 */
type For = "user" | "userHere" | "computer";

/** All that the page keeps between two starts. A name that ends in a point or colon stands for all that begin with it. */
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

  // The server has a copy of each, but for the named layouts.
  "brantel-drawings-v2": "userHere",
  "brantel-favorites-v1": "userHere",
  "brantel-alerts-v1": "userHere",
  "brantel-terminal-workspace-v1": "userHere",
  "brantel-saved-layouts-v1": "userHere",
  // They name MetaTrader accounts: on another computer another account has the same id.
  "brantel-trade-wahl-v1": "userHere",
  "brantel-trade-source-v1": "userHere",
  "brantel-account-clocks-v1": "userHere",
  "brantel-broker-names-v1": "userHere",
  "brantel-broker-aufgeloest-v1": "userHere",
  "brantel-terminal-chart-positions-filter-v1": "userHere",
  // Every computer reads them for itself.
  "brantel-pair-rules-v1": "userHere",
  "brantel-terminal-dismissed-news-events": "userHere",
  "brantel-terminal-news-display-count": "userHere",
  // What the next order from a chart buys, by exchange, symbol and unit; spot or futures, by panel.
  "brantel.chartorder.menge.": "userHere",
  "cryptoTrade.markt:": "userHere",
  // A stop whose sending stayed unclear, by exchange, pair and side.
  "tpsl-unclear:": "userHere",
  "terminal.user-mark.open-commands": "userHere",
  "terminal.user-mark.open-exchange-commands": "userHere",
  "terminal.user-mark.open-maker-runs": "userHere",
  "terminal.user-mark.account-names": "userHere",
  "terminal.user-mark.accounts": "userHere",
  // What this computer remembers of each of the server's copies.
  "terminal.user-mark.": "userHere",

  // An entry for each user. The settings' copy takes it along all the same.
  "brantel-broker-wahl-v1": "computer",
  "brantel-terminal-dismissed-update-versions": "computer",
  "terminal.whale-confirmations": "computer",
  "wal.chart.anzeige": "computer",
  "terminal.heatmap.": "computer",
  "terminal.liqmap.source": "computer",
  "terminal.liq.view": "computer",
  // Whose the storage is, and what the others left.
  "terminal.storage-owner": "computer",
  "terminal.new-session": "computer",
  "terminal.aside.": "computer",
} as const satisfies Record<string, For>;

type Row = keyof typeof KEPT;
type Family = Extract<Row, `${string}.` | `${string}:`>;

/** A store has a row of its own. */
export type StoreKey = Exclude<Row, Family>;
/** What isn't in the table can't be kept. */
export type KeptKey = StoreKey | `${Family}${string}`;

const FAMILIES = (Object.keys(KEPT) as Row[]).filter((row) => /[.:]$/.test(row));

function keptFor(key: string): For {
  const row = Object.hasOwn(KEPT, key) ? (key as Row) : FAMILIES.find((family) => key.startsWith(family));
  if (row) return KEPT[row];
  // Of a later version of the program.
  return /^(brantel|kestrova)-/.test(key) ? "user" : "computer";
}

export const belongsToUser = (key: string): boolean => keptFor(key) !== "computer";

export const travels = (key: string): boolean => keptFor(key) === "user" || key === "brantel-broker-wahl-v1";
