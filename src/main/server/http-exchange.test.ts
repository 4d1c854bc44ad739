import { expect, test, vi } from "vitest";
import { scriptedNet } from "../testing/scripted-net";
import { exchange } from "./http-exchange";

const options = { url: "https://a.test/", cache: "no-store", timeoutMs: 1000, maxBytes: 99 } as const;

test("the time limit includes the body, and later events change nothing", async () => {
  vi.useFakeTimers();
  const net = scriptedNet();
  const result = exchange(options, net.send);
  const response = net.last().respond(200);
  response.emit("data", Buffer.from("half"));
  vi.advanceTimersByTime(1000);
  response.emit("error", new Error("aborted"));
  response.emit("end");
  expect(await result).toEqual({ failure: "timeout", status: 0, message: "" });
  expect(net.last().abort).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test("a request that can't be created returns a failure instead of throwing", async () => {
  const result = exchange(options, () => {
    throw new Error("bad header");
  });
  expect(await result).toEqual({ failure: "create", status: 0, message: "bad header" });
});
