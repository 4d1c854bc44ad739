import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { scriptedNet } from "../testing/scripted-net";
import { PositionsStroeme } from "./positions-strom";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function open() {
  const net = scriptedNet();
  const pushed: Record<string, unknown>[] = [];
  const stroeme = new PositionsStroeme((_channel, event) => pushed.push(event as never), net.send);
  return { net, pushed, stroeme };
}

test("the page gets each record when the record is complete, with the name of the exchange", () => {
  const { net, pushed, stroeme } = open();
  stroeme.starte(" BitGet ");
  stroeme.starte("bitget");
  expect(net.requests).toHaveLength(1);
  expect(net.last().options.url).toContain("/positions/stream?exchange=bitget");
  const answer = net.last().respond(200);
  const text = Buffer.from(
    ': beat\n\ndata: no json\n\nid: 1\ndata: {"art":"positionen",\ndata: "name":"Müller","boerse":"x"}\n\ndata: {"art":"orders"}\n\n',
  );
  const cut = text.indexOf("ü") + 1;
  for (const piece of [text.subarray(0, cut), text.subarray(cut, -1)]) answer.emit("data", piece);
  expect(pushed).toEqual([{ art: "positionen", name: "Müller", boerse: "bitget" }]);
  answer.emit("data", text.subarray(-1));
  expect(pushed[1]).toEqual({ art: "orders", boerse: "bitget" });
});

test.each(["b", "x".repeat(25), "bit get"])("the invalid exchange name %s is ignored", (name) => {
  const { net, stroeme } = open();
  stroeme.starte(name);
  expect(net.requests).toHaveLength(0);
});

test("the stream reconnects slowly after a rejection, and quickly after a lost connection", () => {
  const { net, pushed, stroeme } = open();
  stroeme.starte("okx");
  for (const wait of [10_000, 18_000, 30_000, 30_000]) {
    const before = net.requests.length;
    net.last().respond(401);
    expect(pushed.at(-1)).toMatchObject({ art: "getrennt", grund: "http_401", boerse: "okx" });
    vi.advanceTimersByTime(wait - 1);
    expect(net.requests).toHaveLength(before);
    vi.advanceTimersByTime(1);
    expect(net.requests).toHaveLength(before + 1);
  }
  const answer = net.last().respond(200);
  const request = net.last();
  answer.emit("error", new Error("reset"));
  request.emit("error", new Error("reset"));
  answer.emit("end");
  expect(pushed.filter(({ grund }) => grund === "verbindung_beendet")).toHaveLength(1);
  const before = net.requests.length;
  vi.advanceTimersByTime(1000);
  expect(net.requests).toHaveLength(before + 1);
});

test("after failed connections, the stream waits longer and longer, and sends nothing to the page", () => {
  const { net, pushed, stroeme } = open();
  stroeme.starte("okx");
  for (const wait of [1000, 1800, 3240, 5832, 10498, 18896, 30_000, 30_000]) {
    const before = net.requests.length;
    net.last().emit("error", new Error("refused"));
    vi.advanceTimersByTime(wait - 1);
    expect(net.requests).toHaveLength(before);
    vi.advanceTimersByTime(1);
    expect(net.requests).toHaveLength(before + 1);
  }
  expect(pushed).toEqual([]);
});

test("a silent stream is ended, but a heartbeat keeps the stream open", () => {
  const { net, pushed, stroeme } = open();
  stroeme.starte("okx");
  const answer = net.last().respond(200);
  vi.advanceTimersByTime(50_000);
  answer.emit("data", Buffer.from(": beat\n\n"));
  vi.advanceTimersByTime(60_000);
  expect(pushed).toEqual([]);
  vi.advanceTimersByTime(10_000);
  expect(net.requests[0]?.abort).toHaveBeenCalled();
  expect(pushed).toMatchObject([{ grund: "verbindung_beendet" }]);
  vi.advanceTimersByTime(1000);
  expect(net.requests).toHaveLength(2);
});

test("the stream reconnects if the server accepts the request but never responds", () => {
  const { net, pushed, stroeme } = open();
  stroeme.starte("okx");
  vi.advanceTimersByTime(71_000);
  expect(net.requests[0]?.abort).toHaveBeenCalled();
  expect(net.requests).toHaveLength(2);
  net.last().respond(200).emit("data", Buffer.from('data: {"art":"orders"}\n\n'));
  expect(pushed.at(-1)).toEqual({ art: "orders", boerse: "okx" });
});

test("a stopped stream sends nothing to the page", () => {
  const { net, pushed, stroeme } = open();
  stroeme.starte("okx");
  stroeme.starte("bitget");
  const answer = net.last().respond(200);
  stroeme.stoppe();
  expect(stroeme.anzahl()).toBe(0);
  answer.emit("data", Buffer.from('data: {"art":"orders"}\n\n'));
  answer.emit("end");
  net.requests[0]?.respond(401);
  vi.advanceTimersByTime(120_000);
  expect(pushed).toEqual([]);
  expect(net.requests).toHaveLength(2);
});
