import type * as ChartKit from "lightweight-charts";
import type { Tick } from "../src/page-api/types";

type Bar = [time: number, open: number, high: number, low: number, close: number, volume: number];

/**
 * Runs in the page before its own scripts: a host with one account, whose prices come when `tick` is called, and a
 * meter. It is sent there as text, so it uses nothing from outside itself.
 */
export function benchHost(barCount: number) {
  const listeners = new Set<(tick: Tick) => void>();
  const realNow = Date.now;
  let offset = 0;
  Date.now = () => realNow() + offset;

  let price = 1.1;
  const wander = () => {
    price = Math.round((price + (Math.random() - 0.5) * 0.0002) * 1e5) / 1e5;
    return price;
  };
  function barsOf(seconds: number, count: number): Bar[] {
    const newest = Math.floor(Date.now() / 1000 / seconds) * seconds;
    return Array.from({ length: count }, (_, at) => {
      const open = price;
      const low = open - 0.0001;
      return [newest - (count - 1 - at) * seconds, open, open + 0.0002, low, wander(), 10 + (at % 90)];
    });
  }

  const answers: Record<string, (params: { timeframe?: string; count?: number }) => unknown> = {
    checkAuth: () => ({ authenticated: true, userId: "bench" }),
    fetch: () => ({ status: 404, ok: false, data: {} }),
    getState: () => ({ state: "running" }),
    getStatus: () => ({
      connections: [{ id: "c", label: "Bench", platform: "mt5", state: "connected", enabled: true }],
    }),
    symbols: () => ({
      ok: true,
      result: {
        symbols: [
          { name: "EURUSD", digits: 5 },
          { name: "XAUUSD", digits: 2 },
        ],
      },
    }),
    // All that a chart may hold comes at once, which no real account sends.
    history: ({ timeframe, count = 0 }) => {
      const seconds = timeframe === "H1" ? 3600 : 60;
      return { ok: true, result: { bars: barsOf(seconds, count < 10 ? count : barCount) } };
    },
  };
  const group = new Proxy(
    { appUrl: "https://bench.test" },
    {
      get(target, name: string) {
        if (name in target) return target[name as "appUrl"];
        if (name === "onTick") return (callback: (tick: Tick) => void) => listeners.add(callback) && (() => {});
        if (name.startsWith("on")) return () => () => {};
        return async (params: object = {}) => answers[name]?.(params) ?? null;
      },
    },
  );
  Object.assign(window, { terminal: new Proxy({}, { get: (_, name) => (name === "platform" ? "linux" : group) }) });

  // Whoever fills many rectangles in one frame has drawn candles.
  const rectangles = new Map<HTMLCanvasElement, number>();
  const painted = new Set<HTMLCanvasElement>();
  const { fillRect } = CanvasRenderingContext2D.prototype;
  CanvasRenderingContext2D.prototype.fillRect = function (...box) {
    const drawn = (rectangles.get(this.canvas) ?? 0) + 1;
    rectangles.set(this.canvas, drawn);
    if (drawn === 100) painted.add(this.canvas);
    fillRect.apply(this, box);
  };

  let busyMs = 0;
  const requestFrame = window.requestAnimationFrame.bind(window);
  window.requestAnimationFrame = (callback) =>
    requestFrame((time) => {
      const begin = performance.now();
      callback(time);
      busyMs += performance.now() - begin;
    });
  const nextFrame = () => new Promise((resolve) => requestFrame(resolve));

  const bench = {
    painted: () => painted.size,
    passTime(ms: number) {
      offset += ms;
    },
    tick(symbol = "EURUSD") {
      const bid = wander();
      const tick = { connection_id: "c", symbol, bid, ask: bid + 0.0001, time: Date.now() };
      for (const listener of listeners) listener(tick);
    },
    nextFrame,
    /** The time that scripts take for each of so many prices, drawing included, ascending. */
    async tickTimes(count: number): Promise<number[]> {
      const times: number[] = [];
      for (let round = 0; round < count; round++) {
        await nextFrame();
        busyMs = 0;
        const begin = performance.now();
        bench.tick();
        const handled = performance.now() - begin;
        // The first frame writes, the second may draw what it wrote.
        await nextFrame();
        await nextFrame();
        await nextFrame();
        times.push(handled + busyMs);
      }
      return times.sort((a, b) => a - b);
    },
    /** From the act until candles stand there that did not before. */
    async untilCandles(act: () => void): Promise<number> {
      rectangles.clear();
      const before = painted.size;
      const begin = performance.now();
      act();
      while (painted.size === before) await nextFrame();
      return performance.now() - begin;
    },
    /** What a page shows that has nothing but the kit. */
    showBare({ width, height }: { width: number; height: number }, seconds = 60) {
      const kit = (window as unknown as { LightweightCharts: typeof ChartKit }).LightweightCharts;
      const place = document.body.appendChild(document.createElement("div"));
      place.style.cssText = `display: inline-block; width: ${width}px; height: ${height}px`;
      const chart = kit.createChart(place, { width, height });
      const series = chart.addSeries(kit.CandlestickSeries);
      const candles = barsOf(seconds, barCount).map(([time, open, high, low, close]) => ({
        time: time as ChartKit.UTCTimestamp,
        open,
        high,
        low,
        close,
      }));
      series.setData(candles);
      let last = candles.at(-1) as (typeof candles)[number];
      listeners.add(({ bid }) => {
        const time = (Math.floor(Date.now() / 1000 / seconds) * seconds) as ChartKit.UTCTimestamp;
        last =
          time > last.time
            ? { time, open: bid, high: bid, low: bid, close: bid }
            : { time, open: last.open, high: Math.max(last.high, bid), low: Math.min(last.low, bid), close: bid };
        series.update(last);
      });
    },
  };
  Object.assign(window, { bench });
  return bench;
}
