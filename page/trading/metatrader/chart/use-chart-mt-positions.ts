import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { followAccounts } from "../../../state/accounts/account-news";
import {
  findSymbolRecord,
  knownSymbolRecord,
  symbolTerms,
  toPriceStep,
} from "../../../state/accounts/symbols/symbol-records";
import { BeatView } from "../../../state/beat";
import { isPositive } from "../../../state/numbers";
import { soonOrFailed } from "../../../state/server/api-client";
import { steadyNow } from "../../../state/when";
import type { Lookup } from "../../../texts";
import { toast } from "../../../ui";
import { isTooLate } from "../../commands/press";
import { type CommandAction, whileFree } from "../../commands/running-commands";
import { tellFault } from "../../commands/tell-outcome";
import { checkMovedLevel } from "../maths/moved-level";
import type { PositionId } from "../sending/part-closes";
import { closePosition, closingPriceOf, movePositionLevel } from "../sending/position-commands";
import {
  type ChartMtPosition,
  chartMtPositions,
  type PositionLevel,
  positionLineId,
  sameChartPositions,
  withMovedLevel,
} from "./chart-mt-position";

/** The outcome of a command for a position, as the chart shows it. */
export interface PositionFeedback {
  ok: boolean;
  text: string;
}

export interface ChartMtPositionsOptions {
  /** The chart's panel. Messages about the user's changes to positions are shown in this panel, too. */
  panelId: string;
  symbol: string;
  /** The chart's bars. The last close is used as the current price if the position's account sends none. */
  barsRef: { readonly current: readonly { close: number }[] | null };
  t: Lookup;
}

export interface ChartMtPositions {
  posList: readonly ChartMtPosition[];
  /** The same positions, but dragged stops and targets are at their new prices. */
  posListShown: readonly ChartMtPosition[];
  posModFeedback: PositionFeedback | null;
  handlePositionDrag(position: ChartMtPosition, level: PositionLevel, price: number): void;
  handlePositionDragEnd(position: ChartMtPosition, level: PositionLevel, price: number): Promise<void>;
  /** Closes the whole position. The chart has already asked the user. */
  handlePositionClose(position: ChartMtPosition): Promise<void>;
}

/**
 * How long a moved stop or target waits for the symbol's rules before it is sent. After this time, its price is rounded
 * by estimated rules, so that no stop is lost.
 */
const RULES_WITHIN_MS = 2000;

/** Returns the open MetaTrader positions of a chart's symbol, and the functions with which the chart changes them. */
export function useChartMtPositions(options: ChartMtPositionsOptions): ChartMtPositions {
  const { panelId, symbol, barsRef, t } = options;
  const [posList, setPosList] = useState<readonly ChartMtPosition[]>([]);
  /** The prices of the stops and targets that are being dragged or changed, by the keys of their lines. */
  const [previews, setPreviews] = useState<ReadonlyMap<string, number>>(new Map());
  const dropped = useRef(new Set<string>());
  const posModFeedback = useFeedback(panelId);

  useEffect(() => {
    let told: readonly ChartMtPosition[] | null = null;
    const view = new BeatView(() => setPosList(told ?? []));
    const leave = followAccounts((news) => {
      const last = told;
      told = chartMtPositions(news, symbol);
      // Positions arrive several times a second. Ignore unchanged ones, to avoid drawing the chart's lines again.
      if (last && sameChartPositions(last, told)) return;
      // If only the profits have changed, update the chart at the next common redraw. Show other changes immediately:
      // otherwise, the line of a stop that the user has just moved would jump back to its old price until then.
      if (last && sameChartPositions(last.map(withoutProfit), told.map(withoutProfit))) view.changed();
      else view.show();
    });
    return () => {
      leave();
      view.end();
    };
  }, [symbol]);

  const posListShown = useMemo(() => withPreviews(posList, previews), [posList, previews]);

  // The handlers read the latest options from this ref, so the same handlers can be used after every render.
  const now = useRef({ panelId, symbol, barsRef, t });
  now.current = { panelId, symbol, barsRef, t };

  const handlePositionDrag = useCallback((position: ChartMtPosition, level: PositionLevel, price: number) => {
    const { symbol: dragged } = now.current;
    const { connectionId } = position;
    const terms = symbolTerms(knownSymbolRecord(connectionId, dragged), dragged, connectionId);
    const moved = toPriceStep(price, terms);
    setPreviews((last) => {
      // Keep the new prices of lines whose change is being sent, but not of a line whose drag was cancelled.
      const kept = [...last].filter(([line]) => dropped.current.has(line));
      return new Map(kept).set(positionLineId(position, level), moved);
    });
  }, []);

  const handlePositionDragEnd = useCallback(async (position: ChartMtPosition, level: PositionLevel, price: number) => {
    const line = positionLineId(position, level);
    dropped.current.add(line);
    await once(position, "modify", now.current, async (id) => {
      const { symbol: dropSymbol } = now.current;
      const droppedAt = steadyNow();
      const found = await soonOrFailed(findSymbolRecord(id.connectionId, dropSymbol), RULES_WITHIN_MS).catch(
        () => null,
      );
      const terms = symbolTerms(found?.art === "ok" ? found.record : null, dropSymbol, id.connectionId);
      const moved = toPriceStep(price, terms);
      if (!isPositive(moved)) return;
      const { panelId: panel, t: text } = now.current;
      if (isTooLate(droppedAt)) return tellFault(panel, text("trade.tooLate"));
      // If the chart shows another symbol by now, its last close says nothing about this position.
      const close = now.current.symbol === dropSymbol ? now.current.barsRef.current?.at(-1)?.close : undefined;
      // The chart may show the prices of another account, so prefer the price of the position's own account.
      const current = closingPriceOf(id) ?? close;
      const fault = checkMovedLevel({ side: position.side, level, price: moved, current, ...terms });
      if (fault) tellFault(panel, text(fault));
      else await movePositionLevel(id, panel, level, moved, terms.digits);
    });
    dropped.current.delete(line);
    setPreviews((last) => new Map([...last].filter(([other]) => other !== line)));
  }, []);

  const handlePositionClose = useCallback(async (position: ChartMtPosition) => {
    const close = (isWanted: boolean): Promise<void> => {
      const press = { panelId: now.current.panelId, isWanted, onWanted: () => void close(true) };
      return once(position, "close", now.current, (id) => closePosition(id, press));
    };
    await close(false);
  }, []);

  return { posList, posListShown, posModFeedback, handlePositionDrag, handlePositionDragEnd, handlePositionClose };
}

const withoutProfit = (position: ChartMtPosition): ChartMtPosition => ({ ...position, profit: null });

function withPreviews(
  list: readonly ChartMtPosition[],
  previews: ReadonlyMap<string, number>,
): readonly ChartMtPosition[] {
  if (previews.size === 0) return list;
  return list.map((position) =>
    (["sl", "tp"] as const).reduce((shown, level) => {
      const price = previews.get(positionLineId(position, level));
      return price === undefined ? shown : withMovedLevel(shown, level, price);
    }, position),
  );
}

/** Runs a command, unless another command for the position is already running, in this or another panel. */
async function once(
  { connectionId, brokerTicket: ticket }: ChartMtPosition,
  action: CommandAction,
  { panelId, t }: Pick<ChartMtPositionsOptions, "panelId" | "t">,
  run: (id: PositionId) => Promise<unknown>,
): Promise<void> {
  if (!ticket) return;
  const isFree = await whileFree({ account: connectionId, ticket }, { action }, () => run({ connectionId, ticket }));
  if (!isFree) tellFault(panelId, t("chart.posBusy"));
}

function useFeedback(panelId: string): PositionFeedback | null {
  const told = useSyncExternalStore(toast.subscribe, toast.list).findLast(({ place }) => place === panelId);
  return useMemo(() => (told ? { ok: told.tone === "success", text: told.text } : null), [told]);
}
