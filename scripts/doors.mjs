// Checks the structure of the code: which folder may import from which, that there are no import cycles, and that some
// tasks are done in one place only. Prints every violation.
import { readdirSync, readFileSync } from "node:fs";
import { join, posix, sep } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const PANEL_ROOMS = ["chart", "watchlist", "trading", "positions", "indicators", "analytics", "info"].map(
  (room) => `page/${room}`,
);

/**
 * The rooms are the main folders of the code. For each room, this table lists the other rooms that it may import from.
 * @type {Record<string, string[]>}
 */
const MAY_IMPORT = {
  "page/ui": [],
  "page/texts": [],
  "page/state": ["page/ui", "page/texts", "src/page-api"],
  "page/feeds": ["page/ui", "page/texts", "page/state", "src/page-api"],
  "page/controls": ["page/ui", "page/texts", "page/state", "src/page-api"],
  "page/frame": ["page/ui", "page/texts", "page/state", "page/feeds", "page/controls", "src/page-api", ...PANEL_ROOMS],
  "src/page-api": [],
  "src/main": ["src/page-api"],
  standins: ["src/page-api"],
};
MAY_IMPORT["page/chart"] = ["page/ui", "page/texts", "page/state", "page/feeds", "page/controls", "src/page-api"];
for (const room of PANEL_ROOMS.filter((each) => each !== "page/chart"))
  MAY_IMPORT[room] = [
    "page/ui",
    "page/texts",
    "page/state",
    "page/feeds",
    "page/controls",
    "src/page-api",
    ...PANEL_ROOMS,
  ];

const roomOf = (/** @type {string} */ file) =>
  Object.keys(MAY_IMPORT).find((room) => file.startsWith(`${room}/`)) ?? "";
/**
 * Returns the folder directly below the room that contains the file, or the file itself if it lies directly in the
 * room.
 */
const folderOf = (/** @type {string} */ file) =>
  file.startsWith(`${roomOf(file)}/`) ? file.slice(0, `${file}/`.indexOf("/", roomOf(file).length + 1)) : file;

const sources = new Set(
  ["page", "src", "standins"]
    .flatMap((top) =>
      readdirSync(join(ROOT, top), { recursive: true, encoding: "utf8" }).map((path) => `${top}/${path}`),
    )
    .map((path) => path.replaceAll(sep, "/"))
    .filter((path) => /\.tsx?$/.test(path) && !/\.test\.tsx?$/.test(path)),
);

const imports = [...sources].flatMap((from) =>
  [...readFileSync(join(ROOT, from), "utf8").matchAll(/(?:from|import)\s*\(?\s*"(\.[^"]*)"/g)].flatMap(
    ([, target = ""]) => {
      const path = posix.join(posix.dirname(from), target);
      const to = [`${path}.ts`, `${path}.tsx`, `${path}/index.ts`].find((file) => sources.has(file));
      return to ? [{ from, to }] : [];
    },
  ),
);

/**
 * Matches code that writes a number as text. Lines with `Number(` only round a number, so they are allowed everywhere.
 */
const WRITES_NUMBERS = /\.(toFixed|toPrecision|toLocaleString)\(|\bNumberFormat\b/;
const MAY_WRITE_NUMBERS = ["page/ui/", "page/texts/"];

const violations = [...sources]
  .filter((file) => roomOf(file) === "page/state" && file.endsWith(".tsx"))
  .map((file) => `${file}: page/state must not contain components`);
/**
 * Only these files may compare an HTTP status themselves, because they handle the answers of exchanges, all answers of
 * the server, or the answers of the whale service on this computer. All others must use `refusalOf`.
 */
const READ_STATUSES = ["page/feeds/", "page/state/server/", "page/state/poll.ts", "page/info/whale/alarm/"];
/**
 * Matches requests that change an account. Only the files in `MAY_CHANGE` may send them, because these files store each
 * command and check its outcome.
 */
const CHANGES =
  /\b(runExchangeCommand\(|bridge\??\.trade\b|(cryptoTradeApi|positionTpslApi|bridgeCommandsApi)\.(place|cancel|close|modify|order\(|setLeverage|nachzieherSt(art|opp)))/;
const MAY_CHANGE = [
  "page/trading/crypto/sending/",
  "page/trading/crypto/maker/",
  "page/trading/metatrader/sending/",
  // This file stores its own commands (see `tpsl-unclear.ts`).
  "page/trading/crypto/stops/use-tpsl-order.ts",
];
const MAY_BIND = ["page/state/accounts/broker-store.ts", "page/state/workspace/panel-links.ts"];
for (const file of sources) {
  const text = readFileSync(join(ROOT, file), "utf8");
  // Without `useAnswer`, a late answer would be shown for the account or coin that the user has selected since.
  const keepsAnswers = /\buse(State|Ref)\b/.test(text) && /\b(startPoll|keepAsking|pollAccount)\b/.test(text);
  if (keepsAnswers && file !== "page/state/use-answer.ts")
    violations.push(`${file}: store answers with useAnswer, which drops those that belong to an earlier request`);
  const writesNumber = text.split("\n").find((line) => WRITES_NUMBERS.test(line) && !line.includes("Number("));
  if (writesNumber && file.startsWith("page/") && !MAY_WRITE_NUMBERS.some((place) => file.startsWith(place)))
    violations.push(`${file}: format numbers with the functions in page/ui/format (${writesNumber.trim()})`);
  const readsClock = file.startsWith("page/") && /\b(Date|performance)\.now\b|\bnew Date\(\)/.test(text);
  // `page/ui` may use `performance.now()`, because it compares this time with the times of pointer events.
  if (readsClock && file !== "page/state/when.ts" && !file.startsWith("page/ui/"))
    violations.push(`${file}: read the time with the functions in page/state/when`);
  if (file.startsWith("page/") && CHANGES.test(text) && !MAY_CHANGE.some((place) => file.startsWith(place)))
    violations.push(`${file}: only the files in MAY_CHANGE may send requests that change an account`);
  if (/\bsetBinding\b/.test(text) && !MAY_BIND.includes(file))
    violations.push(`${file}: choose an account with showInPanel, because setBinding chooses it for the whole page`);
  // The main process has the copy of the storage that counts. Data that is only in localStorage is deleted at the next
  // start.
  if (/^(?!\s*(\/\/|\/?\*)).*\blocalStorage\b/m.test(text) && /^page\/(?!state\/(storage\/|test-host))/.test(file))
    violations.push(`${file}: store data with the functions in page/state/storage`);
  const readsStatus = file.startsWith("page/") && /\bstatus\b.* [!=]== [45]\d\d\b/i.test(text);
  if (readsStatus && !text.includes("refusalOf(") && !READ_STATUSES.some((place) => file.startsWith(place)))
    violations.push(`${file}: use refusalOf, because a gateway can send the same status as the server`);
}
for (const { from, to } of imports) {
  const [room, other] = [roomOf(from), roomOf(to)];
  if (!room || !other || other === room) continue;
  if (!MAY_IMPORT[room]?.includes(other)) violations.push(`${from}: ${room} may not import from ${other} (${to})`);
  // Panels are registered in a table instead of importing each other's components, so that each panel can change by
  // itself.
  else if (PANEL_ROOMS.includes(room) && PANEL_ROOMS.includes(other) && to.endsWith(".tsx"))
    violations.push(`${from}: ${room} may not import a component of ${other} (${to})`);
}
/** The modules that change an account, and the only files that may import them. */
const ACCOUNT_WRITERS = [
  {
    modules: ["send-exchange-command", "start-order-run", "replace-order", "run-command"].map(
      (file) => `page/trading/crypto/sending/${file}.ts`,
    ),
    // `signed-in-jobs.ts` checks the commands whose outcome was still unclear when the previous page ended.
    importers: ["page/trading/crypto/acts/", "page/trading/crypto/sending/", "page/frame/signed-in-jobs.ts"],
    rule: "only page/trading/crypto/acts may send commands to an exchange",
  },
  {
    modules: ["page/trading/metatrader/sending/mt-commands.ts"],
    // `submit-order.ts` and `close-positions.ts` pass the command on to `sendCommand`.
    importers: [
      "page/trading/metatrader/sending/",
      "page/trading/metatrader/ticket/submit-order.ts",
      "page/positions/close-all/close-positions.ts",
    ],
    rule: "only `sendCommand` may change a MetaTrader account",
  },
];
for (const { from, to } of imports)
  for (const { modules, importers, rule } of ACCOUNT_WRITERS)
    if (modules.includes(to) && !importers.some((place) => from.startsWith(place)))
      violations.push(`${from}: ${rule} (${to})`);

for (const [name, placeOf] of /** @type {const} */ ([
  ["rooms", roomOf],
  ["folders", folderOf],
  ["files", (/** @type {string} */ file) => file],
]))
  for (const cycle of cyclesOf(placeOf)) violations.push(`${name} import each other in a cycle: ${cycle.join(", ")}`);

// Only `instrumentOf` decides from a symbol's name what the symbol is. The other files in `MAY_READ_NAMES` read names
// that an exchange or the server sends.
const READS_NAMES =
  /\/[^/\s*][^/\n]*(USD|XAU|BTC|JPY)[^/\n]*\/[a-z]*[.,;)\]]|(startsWith|includes|replace)\("\w*(USD|XAU|BTC|JPY)/;
const MAY_READ_NAMES = ["page/state/accounts/symbols/", "page/info/ki/ki-scanner.ts"];
for (const file of sources) {
  if (!file.startsWith("page/") || MAY_READ_NAMES.some((place) => file.startsWith(place))) continue;
  const line = readFileSync(join(ROOT, file), "utf8")
    .split("\n")
    .find((line) => READS_NAMES.test(line));
  if (line) violations.push(`${file}: use \`instrumentOf\` to find out what a symbol is (${line.trim()})`);
}

for (const violation of violations) console.error(violation);
process.exitCode = violations.length > 0 ? 1 : 0;

/**
 * Returns all import cycles between places. `placeOf` returns the place of a file: its room, its folder or the file
 * itself.
 * @param {(file: string) => string} placeOf
 */
function cyclesOf(placeOf) {
  /** @type {Map<string, Set<string>>} */
  const graph = new Map();
  for (const { from, to } of imports) {
    const [place, other] = [placeOf(from), placeOf(to)];
    if (place !== other) graph.set(place, (graph.get(place) ?? new Set()).add(other));
  }
  const reaches = (/** @type {string} */ start) => {
    const seen = new Set(graph.get(start));
    for (const place of seen) for (const next of graph.get(place) ?? []) seen.add(next);
    return seen;
  };
  const known = new Map([...graph.keys()].map((place) => [place, reaches(place)]));
  const cycles = [...known].flatMap(([place, seen]) =>
    seen.has(place) ? [[...seen].filter((other) => known.get(other)?.has(place)).sort()] : [],
  );
  return [...new Map(cycles.map((cycle) => [cycle.join(), cycle])).values()];
}
