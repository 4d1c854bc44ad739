import type * as ChartKit from "lightweight-charts";
import type { Tick } from "../src/page-api/types";

type Bar = [time: number, open: number, high: number, low: number, close: number, volume: number];

/**
 * Simulates the main process with one account. Runs in the page before its own scripts. The account's prices come only
 * when `tick` is called. The returned functions measure the page. This function is sent to the page as text, so it
 * can't use anything outside itself.
 */
export function benchHost(barCount: number) {
  const listeners = new Set<(tick: Tick) => void>();
  const realNow = Date.now;
  let offset = 0;
  Date.now = () => realNow() + offset;

  const firstMinute = Math.floor(Date.now() / 60_000) - barCount + 1;
  const exact = (price: number) => Number(price.toFixed(5));
  let price = 1.1;
  const wander = () => {
    price = exact(price + (Math.random() - 0.5) * 0.0002);
    return price;
  };
  const bars = Array.from({ length: barCount }, (_, at): Bar => {
    const open = price;
    return [(firstMinute + at) * 60, open, exact(open + 0.0002), exact(open - 0.0002), wander(), 10 + (at % 90)];
  });
  /** Updates the account's own bars with a price. The terminal reads these bars again soon after each bar has ended. */
  const write = (bid: number) => {
    const time = Math.floor(Date.now() / 60_000) * 60;
    const last = bars.at(-1) as Bar;
    if (time > last[0]) bars.push([time, bid, bid, bid, bid, 1]);
    else bars.splice(-1, 1, [last[0], last[1], Math.max(last[2], bid), Math.min(last[3], bid), bid, last[5] + 1]);
  };
  const answers: Record<string, (params: { count?: number }) => unknown> = {
    checkAuth: () => ({ authenticated: true, userId: "bench" }),
    fetch: () => ({ status: 404, ok: false, data: {} }),
    getState: () => ({ state: "running" }),
    getStatus: () => ({
      connections: [{ id: "c", label: "Bench", platform: "mt5", state: "connected", enabled: true }],
    }),
    symbols: () => ({
      ok: true,
      result: {
        symbols: ["EURUSD", ...Array.from({ length: 200 }, (_, at) => `S${at}`)].map((name) => ({ name, digits: 5 })),
      },
    }),
    // A chart's first request gets all bars at once, so that the chart is full. A real account sends them in parts.
    history: ({ count = 0 }) => ({ ok: true, result: { bars: count < 500 ? bars.slice(-count) : bars } }),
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

  // A canvas with 100 filled rectangles counts as a chart with candles.
  const rectangles = new Map<HTMLCanvasElement, number>();
  const painted = new Set<HTMLCanvasElement>();
  const { fillRect } = CanvasRenderingContext2D.prototype;
  CanvasRenderingContext2D.prototype.fillRect = function (...box) {
    const drawn = (rectangles.get(this.canvas) ?? 0) + 1;
    rectangles.set(this.canvas, drawn);
    if (drawn === 100) painted.add(this.canvas);
    fillRect.apply(this, box);
  };

  let priceAt = 0;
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
    tick(symbol = "EURUSD") {
      // Simulate pointer movement, because the terminal shows prices less often while nobody uses it.
      window.dispatchEvent(new Event("pointermove"));
      const bid = wander();
      if (symbol === "EURUSD") write(bid);
      const tick = { connection_id: "c", symbol, bid, ask: exact(bid + 0.0002), time: Date.now() };
      for (const listener of listeners) listener(tick);
    },
    /**
     * Waits until the next price will be drawn at once. The terminal may delay a price that comes too soon after
     * another one.
     */
    async rest(): Promise<void> {
      await new Promise((resolve) => setTimeout(resolve, 320));
      await nextFrame();
    },
    /**
     * Sends the next price and waits until it is drawn. Moves the page's clock 1.5 s forward for each price, so 40
     * prices always make a minute.
     */
    async showPrice(): Promise<void> {
      priceAt = priceAt ? priceAt + 1500 : Math.floor(Date.now() / 60_000) * 60_000 + 57_000;
      offset = priceAt - realNow();
      bench.tick();
      // Wait for several frames, because a price may be processed in one frame and drawn in the next.
      for (let frame = 0; frame < 3; frame++) await nextFrame();
    },
    /** Calls `act` and returns the time in ms until another chart has drawn its candles. */
    async untilCandles(act: () => void): Promise<number> {
      rectangles.clear();
      const before = painted.size;
      const begin = performance.now();
      act();
      while (painted.size === before) await nextFrame();
      return performance.now() - begin;
    },
    /**
     * Moves and zooms the chart, and back again every 80 frames. Returns the script time of each frame in ms, in
     * ascending order.
     */
    async wheelTimes(frames: number): Promise<number[]> {
      const [canvas] = painted;
      const times: number[] = [];
      for (let frame = 0; frame < frames; frame++) {
        busyMs = 0;
        const begin = performance.now();
        const move = frame % 2 ? { deltaX: frame % 80 < 40 ? -60 : 60 } : { deltaY: frame % 80 < 40 ? 40 : -40 };
        canvas?.dispatchEvent(new WheelEvent("wheel", { ...move, clientX: 400, clientY: 300, bubbles: true }));
        const handled = performance.now() - begin;
        await nextFrame();
        times.push(handled + busyMs);
      }
      return times.sort((a, b) => a - b);
    },
    /** Sends prices as in a busy hour. Returns the mean time between two frames. */
    async tickFor(ms: number, perSecond: number): Promise<number> {
      const begin = performance.now();
      const timer = setInterval(() => bench.tick(), 1000 / perSecond);
      let frames = 0;
      for (; performance.now() - begin < ms; frames++) await nextFrame();
      clearInterval(timer);
      return (performance.now() - begin) / frames;
    },
    /** Simulates an hour with 20 prices per second, but takes only a few seconds. */
    async passHour(): Promise<void> {
      const secondsPerFrame = 30;
      for (let second = 0; second < 3600; second += secondsPerFrame) {
        offset += secondsPerFrame * 1000;
        for (let tick = 0; tick < 20 * secondsPerFrame; tick++) bench.tick();
        await nextFrame();
      }
    },
    /** Simulates `count` minutes, but takes only a frame for each. Each minute has a few prices and adds a bar. */
    async passMinutes(count: number): Promise<void> {
      for (let minute = 0; minute < count; minute++) {
        offset += 60_000;
        for (let tick = 0; tick < 5; tick++) bench.tick();
        await nextFrame();
      }
    },
    /** Shows the same candles with the chart library alone, as the baseline. */
    showBare({ width, height }: { width: number; height: number }) {
      const kit = (window as unknown as { LightweightCharts: typeof ChartKit }).LightweightCharts;
      const place = document.body.appendChild(document.createElement("div"));
      place.style.cssText = `display: inline-block; width: ${width}px; height: ${height}px`;
      const chart = kit.createChart(place, { width, height });
      const priceFormat = { type: "price", precision: 5, minMove: 0.00001 } as const;
      const series = chart.addSeries(kit.CandlestickSeries, { priceFormat });
      const candles = bars.map(([time, open, high, low, close]) => ({
        time: time as ChartKit.UTCTimestamp,
        open,
        high,
        low,
        close,
      }));
      series.setData(candles);
      // Show as many bars as the terminal does, at the same width.
      const slots = width / 3.9;
      chart.timeScale().setVisibleLogicalRange({ from: barCount - slots * 0.7, to: barCount + slots * 0.3 });
      let last = candles.at(-1) as (typeof candles)[number];
      listeners.add(({ bid }) => {
        const time = (Math.floor(Date.now() / 60_000) * 60) as ChartKit.UTCTimestamp;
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
