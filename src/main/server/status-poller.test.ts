import type { ServerResponse } from "node:http";
import { expect, test, vi } from "vitest";
import { loopbackNet } from "../testing/loopback-net";
import { mapResponse, StatusPoller } from "./status-poller";

const bodyOf = (answer: unknown) => JSON.stringify(answer);

test.each([
  ["not JSON", "unknown", false],
  [bodyOf({ status: "waiting" }), "waiting", false],
  [bodyOf({}), "not_setup", false],
  [bodyOf({ connections: [{ status: "connected" }] }), "offline", true],
  [bodyOf({ status: "connected", connections: [] }), "connected", true],
])("%s is %s, online %s", (body, state, online) => {
  expect(mapResponse(body, 1)).toMatchObject({ state, online, fetchedAt: 1, message: null });
});

test("only the missing fields of a connection get a default", () => {
  const connections = [
    { connectionId: 7, brokerType: "mt5" },
    { id: "a", broker: "b", accountLabel: "", status: "x" },
  ];
  expect(mapResponse(bodyOf({ connections }), 1).connections).toEqual([
    { id: "7", broker: "mt5", platform: "", label: "Verbindung", status: "offline" },
    { id: "a", broker: "b", platform: "", label: "", status: "x" },
  ]);
});

test("an umlaut that is split between two chunks is read correctly", async () => {
  const body = Buffer.from(bodyOf({ status: "connected", connections: [{ accountLabel: "Müller" }] }));
  const cut = body.indexOf("ü") + 1;
  const send = await loopbackNet((_request, response) => {
    response.write(body.subarray(0, cut), () => setImmediate(() => response.end(body.subarray(cut))));
  });
  expect((await new StatusPoller(send).refresh()).connections[0]?.label).toBe("Müller");
});

test.each([
  [403, { state: "logged_out", message: null }],
  [502, { state: "error", message: "HTTP 502" }],
])("HTTP %d is reported to all listeners, even if one of them throws", async (status, expected) => {
  const poller = new StatusPoller(await loopbackNet((_request, response) => response.writeHead(status).end()));
  const heard = vi.fn();
  poller.onUpdate(({ fetchedAt }) => {
    if (fetchedAt !== null) throw new Error("listener");
  });
  const remove = poller.onUpdate(heard);
  expect(heard).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ state: "unknown", fetchedAt: null }));
  await poller.refresh();
  expect(heard).toHaveBeenLastCalledWith(expect.objectContaining({ ...expected, fetchedAt: expect.any(Number) }));
  remove();
  await poller.refresh();
  expect(heard).toHaveBeenCalledTimes(2);
});

test("a slow server gets enough time to answer, and an old answer never replaces a newer one", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const answers: ServerResponse[] = [];
  const poller = new StatusPoller(await loopbackNet((_request, response) => answers.push(response)));
  poller.start();
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  vi.advanceTimersByTime(10_000);
  const asked = poller.refresh();
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[1]?.end(bodyOf({ status: "connected" }));
  await asked;
  answers[0]?.writeHead(403).end();
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([poller.getLast().state, answers.length]).toEqual(["connected", 2]);
  poller.stop();
  vi.useRealTimers();
});
