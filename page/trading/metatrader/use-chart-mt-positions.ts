import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { subscribeBridgeAnswers } from "../../state/accounts/bridge-data";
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
import { targetById } from "./command-target";
import { checkMovedLevel } from "./moved-level";
import { closeMtPosition, isDone, type MtCommandOutcome, modifyMtPosition, newMtCommandId } from "./mt-commands";
import { SymbolRecords, symbolTerms } from "./symbol-records";

export interface PositionFeedback {
  ok: boolean;
  text: string;
}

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

const FEEDBACK_MS = 4000;

/** The open MetaTrader positions of a chart's symbol, and what the user does to them on the chart. */
export function useChartMtPositions({ symbol, lineDigits, barsRef, t }: ChartMtPositionsOptions): ChartMtPositions {
  const [posList, setPosList] = useState<readonly ChartMtPosition[]>([]);
  const [preview, setPreview] = useState<{ line: string; price: number } | null>(null);
  const [posModFeedback, setFeedback] = useState<PositionFeedback | null>(null);
  const [records] = useState(() => new SymbolRecords());
  const running = useRef(new Set<string>());

  useEffect(
    () =>
      subscribeBridgeAnswers((data) => {
        const next = chartMtPositions(data, symbol);
        // Polled every two seconds: an unchanged list must not draw the chart's lines anew.
        setPosList((last) => (sameChartPositions(last, next) ? last : next));
      }),
    [symbol],
  );

  useEffect(() => {
    if (!posModFeedback) return;
    const timer = setTimeout(() => setFeedback(null), FEEDBACK_MS);
    return () => clearTimeout(timer);
  }, [posModFeedback]);

  const posListShown = useMemo(() => withPreview(posList, preview), [posList, preview]);

  // Read when a drop is handled, so that the handlers stay the same from render to render.
  const now = useRef({ symbol, lineDigits, barsRef, t });
  now.current = { symbol, lineDigits, barsRef, t };

  const handlePositionDrag = useCallback(
    (position: ChartMtPosition, level: PositionLevel, price: number) =>
      setPreview({ line: positionLineId(position, level), price }),
    [],
  );

  /** Runs at most one command for the key; what it answers is shown. */
  const once = useCallback(async (key: string, run: () => Promise<PositionFeedback | null>, failed: string) => {
    if (running.current.has(key)) return;
    running.current.add(key);
    try {
      const feedback = await run();
      if (feedback) setFeedback(feedback);
    } catch {
      setFeedback({ ok: false, text: now.current.t(failed) });
    } finally {
      running.current.delete(key);
    }
  }, []);

  const handlePositionDragEnd = useCallback(
    async (position: ChartMtPosition, level: PositionLevel, price: number) => {
      const line = positionLineId(position, level);
      const { connectionId, brokerTicket } = position;
      const modify = async () => {
        const { symbol: dropSymbol, lineDigits: digitsOfChart } = now.current;
        const found = await records.find(connectionId, dropSymbol);
        const terms = symbolTerms(found.art === "ok" ? found.record : null, dropSymbol, digitsOfChart);
        const moved = roundToDigits(price, terms.digits);
        if (!(Number.isFinite(moved) && moved > 0)) return null;
        const { t: text } = now.current;
        // After another symbol's bars have come, their last close says nothing about this position.
        const current = now.current.symbol === dropSymbol ? now.current.barsRef.current?.at(-1)?.close : undefined;
        const fault = checkMovedLevel({ side: position.side, level, price: moved, current, ...terms });
        if (fault) return { ok: false, text: text(fault) };
        const outcome = await modifyMtPosition({
          conn: targetById(connectionId),
          ticket: brokerTicket as string,
          [level]: moved,
          commandId: newMtCommandId(),
        });
        if (!isDone(outcome)) return { ok: false, text: outcome.message || text("chart.posModFailed") };
        setPosList((last) =>
          last.map((other) => (isSame(other, position) ? withMovedLevel(other, level, moved) : other)),
        );
        const done = text(level === "sl" ? "chart.posModSlOk" : "chart.posModTpOk", {
          price: moved.toFixed(terms.digits),
        });
        return { ok: true, text: withRoad(done, outcome, text) };
      };
      if (brokerTicket) await once(`${connectionId}:${brokerTicket}:${level}`, modify, "chart.posModFailed");
      // Meanwhile another line may be on its way.
      setPreview((last) => (last?.line === line ? null : last));
    },
    [records, once],
  );

  const handlePositionClose = useCallback(
    async (position: ChartMtPosition) => {
      const { connectionId, brokerTicket } = position;
      if (!brokerTicket) return;
      const close = async () => {
        const { t: text } = now.current;
        const outcome = await closeMtPosition({
          conn: targetById(connectionId),
          ticket: brokerTicket,
          commandId: newMtCommandId(),
        });
        if (!isDone(outcome)) return { ok: false, text: outcome.message || text("chart.posCloseFailed") };
        setPosList((last) => last.filter((other) => !isSame(other, position)));
        return { ok: true, text: withRoad(text("chart.posCloseOk", { ticket: brokerTicket }), outcome, text) };
      };
      await once(`${connectionId}:${brokerTicket}:close`, close, "chart.posCloseFailed");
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

const isSame = (a: ChartMtPosition, b: ChartMtPosition) =>
  a.connectionId === b.connectionId && a.brokerTicket === b.brokerTicket;

const withRoad = (text: string, { via }: MtCommandOutcome, t: Lookup) =>
  via === "server" ? `${text} · ${t("trade.viaServer")}` : text;
