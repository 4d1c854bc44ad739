import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { followAccounts, openMtPositions } from "../../state/accounts/account-news";
import { ticketKey } from "../../state/accounts/mt-position";
import { roundToDigits } from "../../state/numbers";
import type { Lookup } from "../../texts";
import {
  type ChartMtPosition,
  chartMtPositions,
  type PositionLevel,
  positionLineId,
  sameChartPositions,
  withMovedLevel,
} from "./chart-mt-position";
import { checkMovedLevel } from "./moved-level";
import { isDone, type MtCommandOutcome } from "./mt-commands";
import { closePosition, movePositionLevel, type PositionId } from "./position-commands";
import { type PositionFeedback, usePositionFeedback } from "./position-feedback";
import { whileFree } from "./position-locks";
import { findSymbolRecord, symbolTerms } from "./symbol-records";

export interface ChartMtPositionsOptions {
  symbol: string;
  /** Price digits of the chart's lines. */
  lineDigits: number;
  /** The chart's bars: the last close is the current price. */
  barsRef: { readonly current: readonly { close: number }[] | null };
  t: Lookup;
}

export interface ChartMtPositions {
  posList: readonly ChartMtPosition[];
  /** The same with the level that is being dragged where the pointer is. */
  posListShown: readonly ChartMtPosition[];
  posModFeedback: PositionFeedback | null;
  handlePositionDrag(position: ChartMtPosition, level: PositionLevel, price: number): void;
  handlePositionDragEnd(position: ChartMtPosition, level: PositionLevel, price: number): Promise<void>;
  /** Closes the whole position without asking: the chart has asked. */
  handlePositionClose(position: ChartMtPosition): Promise<void>;
}

/** The open MetaTrader positions of a chart's symbol, and what the user does to them on the chart. */
export function useChartMtPositions({ symbol, lineDigits, barsRef, t }: ChartMtPositionsOptions): ChartMtPositions {
  const [posList, setPosList] = useState<readonly ChartMtPosition[]>([]);
  const [preview, setPreview] = useState<{ line: string; price: number } | null>(null);
  const [posModFeedback, showFeedback] = usePositionFeedback();

  useEffect(
    () =>
      followAccounts((news) => {
        const next = chartMtPositions(openMtPositions(news), symbol);
        // Told several times a second: an unchanged list must not draw the chart's lines anew.
        setPosList((last) => (sameChartPositions(last, next) ? last : next));
      }),
    [symbol],
  );

  const posListShown = useMemo(() => withPreview(posList, preview), [posList, preview]);

  // Read when a drop is handled, so that the handlers stay the same from render to render.
  const now = useRef({ symbol, lineDigits, barsRef, t });
  now.current = { symbol, lineDigits, barsRef, t };

  const handlePositionDrag = useCallback(
    (position: ChartMtPosition, level: PositionLevel, price: number) =>
      setPreview({ line: positionLineId(position, level), price }),
    [],
  );

  /** Runs the command unless another one is on its way for the position, from wherever; what comes of it is shown. */
  const once = useCallback(
    async ({ connectionId, ticket }: PositionId, failed: string, run: () => Promise<PositionFeedback | null>) => {
      try {
        const isFree = await whileFree(ticketKey(connectionId, ticket), async () => {
          const feedback = await run();
          if (feedback) showFeedback(feedback);
        });
        if (!isFree) showFeedback({ ok: false, text: now.current.t("chart.posBusy") });
      } catch {
        showFeedback({ ok: false, text: now.current.t(failed) });
      }
    },
    [showFeedback],
  );

  const handlePositionDragEnd = useCallback(
    async (position: ChartMtPosition, level: PositionLevel, price: number) => {
      const line = positionLineId(position, level);
      const { connectionId, brokerTicket: ticket } = position;
      const modify = async (id: PositionId) => {
        const { symbol: dropSymbol, lineDigits: digitsOfChart } = now.current;
        const found = await findSymbolRecord(connectionId, dropSymbol);
        const terms = symbolTerms(found.art === "ok" ? found.record : null, dropSymbol, digitsOfChart);
        const moved = roundToDigits(price, terms.digits);
        if (!(Number.isFinite(moved) && moved > 0)) return null;
        const { t: text } = now.current;
        // After another symbol's bars have come, their last close says nothing about this position.
        const current = now.current.symbol === dropSymbol ? now.current.barsRef.current?.at(-1)?.close : undefined;
        const fault = checkMovedLevel({ side: position.side, level, price: moved, current, ...terms });
        if (fault) return { ok: false, text: text(fault) };
        const outcome = await movePositionLevel(id, level, moved);
        if (!isDone(outcome)) return { ok: false, text: outcome.message || text("chart.posModFailed") };
        const done = text(level === "sl" ? "chart.posModSlOk" : "chart.posModTpOk", {
          price: moved.toFixed(terms.digits),
        });
        return { ok: true, text: withRoad(done, outcome, text) };
      };
      if (ticket) {
        const id = { connectionId, ticket };
        await once(id, "chart.posModFailed", () => modify(id));
      }
      // Meanwhile another line may be on its way.
      setPreview((last) => (last?.line === line ? null : last));
    },
    [once],
  );

  const handlePositionClose = useCallback(
    async ({ connectionId, brokerTicket: ticket }: ChartMtPosition) => {
      if (!ticket) return;
      const id = { connectionId, ticket };
      await once(id, "chart.posCloseFailed", async () => {
        const { t: text } = now.current;
        const outcome = await closePosition(id);
        if (!isDone(outcome)) return { ok: false, text: outcome.message || text("chart.posCloseFailed") };
        return { ok: true, text: withRoad(text("chart.posCloseOk", { ticket }), outcome, text) };
      });
    },
    [once],
  );

  return { posList, posListShown, posModFeedback, handlePositionDrag, handlePositionDragEnd, handlePositionClose };
}

function withPreview(
  list: readonly ChartMtPosition[],
  preview: { line: string; price: number } | null,
): readonly ChartMtPosition[] {
  if (!preview) return list;
  return list.map((position) => {
    const level = (["sl", "tp"] as const).find((each) => positionLineId(position, each) === preview.line);
    return level ? withMovedLevel(position, level, preview.price) : position;
  });
}

const withRoad = (text: string, { via }: MtCommandOutcome, t: Lookup) =>
  via === "server" ? `${text} · ${t("trade.viaServer")}` : text;
