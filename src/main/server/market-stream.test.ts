import { expect, test } from "vitest";
import { scriptedNet } from "../testing/scripted-net";
import { MarketStreams } from "./market-stream";

test("the page gets the prices of each list of instruments, and hears when the stream begins and ends", () => {
  const net = scriptedNet();
  const pushed: unknown[] = [];
  const streams = new MarketStreams((_channel, event) => pushed.push(event), net.send);
  const instruments = "XAU_USD,NAS100_USD";

  expect([streams.start("XAU_USD&x=1"), streams.start(null), streams.start(instruments)]).toEqual([false, false, true]);
  expect(net.requests).toHaveLength(1);
  expect(net.last().options).toMatchObject({
    url: expect.stringMatching(/\/api\/market\/stream\?instruments=XAU_USD%2CNAS100_USD$/),
    useSessionCookies: true,
  });
  const answer = net.last().respond(200);
  answer.emit("data", Buffer.from('data: {"type":"price","instrument":"XAU_USD","bid":1}\n\n'));
  answer.emit("end");
  expect(pushed.splice(0)).toEqual([
    { type: "opened", instruments },
    { type: "price", instrument: "XAU_USD", bid: 1, instruments },
    { type: "closed", instruments },
  ]);

  streams.start(instruments);
  streams.stop();
  expect(net.last().abort).toHaveBeenCalled();
  net.last().respond(200);
  expect(pushed).toEqual([]);
});
