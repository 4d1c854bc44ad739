import { DrawingsStore } from "../../chart/drawings/drawings-store";
import { chartInUse } from "../../chart/open-charts";
import { isExchange } from "../../feeds/price-account";
import { nameOfAccount } from "../../state/accounts/account-name";
import { BrokerStore } from "../../state/accounts/broker-store";
import { exchangeOfConnection } from "../../state/accounts/symbols/crypto-catalogue";
import { bindingOf } from "../../state/trade-route/symbol-route";
import type { Connection } from "../../state/types";
import { placeOf } from "../../state/workspace/panel-links";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { t } from "../../texts";
import { exchangeAccounts } from "../../trading/crypto/exchange-accounts";
import { type CoachAccount, type CoachPosition, exchangeContext, metaTraderContext } from "./account-context";
import { type ChartContext, chartContext } from "./chart-context";
import type { CoachDeal } from "./coach-deals";
import type { ScanEntry, ScanScope } from "./market-scan";

/** What the coach is told about the user's chart, accounts and positions. */
export interface CoachContext extends ChartContext {
  symbol: string;
  timeframe: string;
  broker?: string;
  drawings?: readonly { type: string; points: readonly { time: number; price: number }[] }[];
  account?: CoachAccount;
  positions?: readonly CoachPosition[];
  ui?: { activeBroker?: string; appVersion?: string };
  connections?: readonly { broker: string; platform: string; state: string; local: boolean }[];
  deals?: readonly CoachDeal[];
  scanScope?: ScanScope;
  scan?: readonly ScanEntry[];
  diagnostics?: { logTail: readonly string[] };
}

const MAX_DRAWINGS = 20;
const MAX_POSITIONS = 20;
const MAX_CONNECTIONS = 10;
/** The beginning of the years 2000 and 2100, in seconds. A drawing with a time outside these years is invalid. */
const FIRST_TIME = 946_684_800;
const LAST_TIME = 4_102_444_800;

/** Returns the symbol and the timeframe of the chart that was used last, and the name of the active account. */
export function shownMarket(): Pick<CoachContext, "symbol" | "timeframe" | "broker"> {
  const { groupSymbols, groupTimeframes } = SymbolGroupStore.getState();
  const { activeBroker } = BrokerStore.getState();
  const chart = chartInUse();
  return {
    symbol: chart?.symbol ?? groupSymbols.blue,
    timeframe: chart?.timeframe ?? groupTimeframes.blue,
    ...(activeBroker && { broker: activeBroker.label }),
  };
}

export interface SeenContext {
  context: CoachContext;
  /**
   * What the coach isn't told, as texts for the user: the names of accounts whose positions are missing, and how many
   * positions were left out because there were too many.
   */
  missing: readonly string[];
}

/**
 * Collects what the coach is told. Leaves out each part that can't be loaded. If `onlyAccount` is set, only the balance
 * and the positions of that account are included.
 */
export async function buildCoachContext(appVersion: string, onlyAccount?: Connection): Promise<SeenContext> {
  const market = shownMarket();
  const { symbol, timeframe } = market;
  const { connections, ...store } = BrokerStore.getState();
  const activeBroker = onlyAccount ?? store.activeBroker;
  const connectionId = connectionOf(symbol);
  const accountId = onlyAccount?.id ?? connectionId;
  const asked = onlyAccount ? [onlyAccount] : connections;
  const exchange = exchangeOf(accountId, activeBroker, asked);
  const [chart, atExchange] = await Promise.all([
    chartContext(symbol, timeframe, connectionId),
    exchange === null ? null : exchangeContext(exchange),
  ]);
  const metaTrader = metaTraderContext(symbol, accountId, onlyAccount !== undefined);
  const isOfExchange = accountId === null || exchangeOfConnection(accountId) !== null;
  // The coach gets only one balance: that of the account that trades the symbol.
  const { account } = (isOfExchange && atExchange) || metaTrader;
  const held = [...(atExchange?.positions.rows ?? []), ...metaTrader.positions.rows];
  const positions = held.slice(0, MAX_POSITIONS);
  const unsent = held.length - positions.length;
  const others = exchangeAccounts(asked, {}).shown.filter(({ id }) => exchangeOfConnection(id) !== exchange);
  const missing = [
    ...(atExchange?.positions.missing ?? []),
    ...others.map(({ id, broker }) => nameOfAccount(id, broker)),
    ...metaTrader.positions.missing,
    ...(unsent > 0 ? [t("coach.morePositions", { count: unsent })] : []),
  ];
  const drawings = drawingsOn(symbol);
  const context = {
    ...market,
    ...(onlyAccount && { broker: onlyAccount.label }),
    ...chart,
    ...(drawings.length > 0 && { drawings }),
    ...(account && { account }),
    ...(positions.length > 0 && { positions }),
    ui: {
      ...(activeBroker && { activeBroker: activeBroker.broker || activeBroker.label }),
      ...(appVersion && { appVersion }),
    },
    connections: connections
      .slice(0, MAX_CONNECTIONS)
      .map(({ broker, platform, state, local }) => ({ broker, platform, state, local: local === true })),
  };
  return { context, missing };
}

/**
 * Returns the account that trades the symbol: the one that the user has chosen for it, or else the active account if it
 * offers the symbol.
 */
function connectionOf(symbol: string): string | null {
  const { activeBroker, symbolNameSet, bindings, connections } = BrokerStore.getState();
  const chart = chartInUse();
  const bound = bindingOf(symbol, { bindings, connections, place: chart && placeOf(chart.panelId) });
  if (bound) return bound.connectionId;
  return activeBroker && symbolNameSet.has(symbol.toUpperCase()) ? activeBroker.id : null;
}

function exchangeOf(
  connectionId: string | null,
  activeBroker: Connection | null,
  connections: readonly Connection[],
): string | null {
  const active = activeBroker && isExchange(activeBroker) ? activeBroker : undefined;
  const connected = connections.find((one) => isExchange(one) && one.state === "connected");
  const ids = [connectionId, active?.id, connected?.id];
  return ids.map((id) => (id ? exchangeOfConnection(id) : null)).find(Boolean) ?? null;
}

function drawingsOn(symbol: string): NonNullable<CoachContext["drawings"]> {
  return DrawingsStore.getState()
    .drawings.filter((drawing) => drawing.symbol.toUpperCase() === symbol.toUpperCase())
    .map(({ type, points }) => ({
      type,
      points: points.map(({ time, price }) => ({ time: Math.round(time), price })),
    }))
    .filter(({ points }) =>
      points.every(({ time, price }) => time >= FIRST_TIME && time <= LAST_TIME && price > 0 && Number.isFinite(price)),
    )
    .slice(0, MAX_DRAWINGS);
}
