/** A request of the page for one of its simulated sockets. */
export interface SocketRequest {
  id: number;
  /** Opens a socket to this address. */
  address?: string;
  /** Sends this text. If `text` and `address` are both missing, the socket is closed. */
  text?: string;
}

/** A message to one of the page's sockets. */
export interface Delivery {
  id: number;
  text: string;
}

/**
 * Runs in the page before its own scripts. Time passes only when `pass` is called. Sockets and requests lead to the
 * simulated world outside the page, so that the world's memory doesn't count as the page's. The function is sent to the
 * page as text, so it can't use anything outside itself.
 */
export function playDay({ start, server, leastEveryMs }: { start: number; server: string; leastEveryMs: number }) {
  const RealDate = Date;
  const begin = start - performance.now();
  let now = start;
  class PlayedDate extends RealDate {
    constructor(...given: unknown[]) {
      super(...((given.length > 0 ? given : [now]) as [number]));
    }
    static override now() {
      return now;
    }
  }

  let lastId = 0;
  const timers = new Map<number, { due: number; every?: number; run(): void }>();
  const frames = new Map<number, (time: number) => void>();
  const plan = (run: unknown, ms = 0, every?: number, given: unknown[] = []) => {
    const due = now + Math.max(1, Number(ms) || 0);
    timers.set(++lastId, { due, every, run: () => (run as (...given: unknown[]) => void)(...given) });
    return lastId;
  };
  const forget = (id: number) => void timers.delete(id);
  const idle = { didTimeout: false, timeRemaining: () => 10 };

  const wishes: SocketRequest[] = [];
  const sockets = new Map<number, PlayedSocket>();
  class PlayedSocket {
    static readonly OPEN = 1;
    readyState = 0;
    onopen?: () => void;
    onmessage?: (event: { data: string }) => void;
    onclose?: () => void;
    private readonly id = ++lastId;
    constructor(address: string) {
      sockets.set(this.id, this);
      wishes.push({ id: this.id, address });
      plan(() => {
        if (!sockets.has(this.id)) return;
        this.readyState = 1;
        this.onopen?.();
      });
    }
    send(text: string) {
      wishes.push({ id: this.id, text });
    }
    close() {
      if (!sockets.delete(this.id)) return;
      this.readyState = 3;
      wishes.push({ id: this.id });
      plan(() => this.onclose?.());
    }
  }
  const answers = new Map<string, { until: number; status: number; text: string }>();
  /**
   * Sends a request and blocks the page until the answer comes, so that no simulated time passes. Repeated requests get
   * the same answer for a few minutes, because a simulated day has too many requests. Answers of the exchanges are kept
   * only for a minute, so that candles stay current.
   */
  const ask = (address: string) => {
    for (const [known, { until }] of answers) if (now >= until) answers.delete(known);
    const question = address.replaceAll(/\d{13}/g, (time) => String(Math.floor(Number(time) / 200_000)));
    let answer = answers.get(question);
    if (!answer) {
      const { host, pathname, search } = new URL(address);
      const request = new XMLHttpRequest();
      request.open("GET", `${server}/${host}${pathname}${search}`, false);
      request.send();
      const until = now + (pathname.startsWith("/api/v") ? 60_000 : 200_000);
      answer = { until, status: request.status, text: request.responseText };
      answers.set(question, answer);
    }
    return answer;
  };

  Object.assign(window, {
    Date: PlayedDate,
    setTimeout: (run: unknown, ms?: number, ...given: unknown[]) => plan(run, ms, undefined, given),
    setInterval: (run: unknown, ms = 0, ...given: unknown[]) => plan(run, ms, Math.max(leastEveryMs, ms), given),
    clearTimeout: forget,
    clearInterval: forget,
    requestAnimationFrame: (run: (time: number) => void) => frames.set(++lastId, run) && lastId,
    cancelAnimationFrame: (id: number) => void frames.delete(id),
    requestIdleCallback: (run: (deadline: unknown) => void) => plan(() => run(idle)),
    cancelIdleCallback: forget,
    WebSocket: PlayedSocket,
    EventSource: class extends EventTarget {
      close() {}
    },
    fetch: async (address: string) => {
      const { status, text } = ask(address);
      return new Response(text, { status });
    },
  });
  performance.now = () => now - begin;

  const day = {
    /** Delivers the messages of the simulated world and lets the time pass. Returns the page's new socket requests. */
    async pass(ms: number, deliveries: string, hasFrame: boolean): Promise<SocketRequest[]> {
      for (const { id, text } of JSON.parse(deliveries) as Delivery[]) sockets.get(id)?.onmessage?.({ data: text });
      const end = now + ms;
      while (now < end) {
        const until = Math.min(end, now + 1000);
        for (;;) {
          let next: number | undefined;
          let due = until;
          for (const [id, timer] of timers)
            if (timer.due <= due && (next === undefined || timer.due < due)) [next, due] = [id, timer.due];
          const timer = next === undefined ? undefined : timers.get(next);
          if (next === undefined || !timer) break;
          now = Math.max(now, due);
          if (timer.every === undefined) timers.delete(next);
          else timer.due = now + timer.every;
          timer.run();
          await null;
        }
        now = until;
      }
      if (hasFrame) {
        const drawn = [...frames.values()];
        frames.clear();
        for (const draw of drawn) draw(performance.now());
      }
      return wishes.splice(0);
    },
    ask,
    held: () => ({ timers: timers.size, sockets: sockets.size }),
  };
  Object.assign(window, { day });
  return day;
}
