import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { tempFolder } from "../testing/bridge-world";
import { loopbackNet } from "../testing/loopback-net";
import { scriptedNet } from "../testing/scripted-net";
import { httpDownloadToFile, httpGetBuffer } from "./bridge-transfer";

const URL = "https://a.test/package";

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(() => {
  vi.useRealTimers();
});

function download(expectedSize: number) {
  const net = scriptedNet();
  const path = join(tempFolder(), "1.0.0.part");
  const percents: number[] = [];
  const done = httpDownloadToFile(URL, path, expectedSize, (percent) => percents.push(percent), net.send);
  const outcome = done.then(
    () => "done",
    (failure) => failure.message,
  );
  return { net, path, percents, outcome };
}

test("a slow download continues as long as data arrives", async () => {
  const { net, path, percents, outcome } = download(4);
  const response = net.last().respond(200);
  for (const piece of ["ab", "cd", "ef"]) {
    vi.advanceTimersByTime(59_999);
    response.emit("data", Buffer.from(piece));
  }
  response.emit("end");
  expect(await outcome).toBe("done");
  expect(percents).toEqual([50, 100, 100]);
  expect(readFileSync(path, "utf8")).toBe("abcdef");
});

test("a download without new data for a minute fails, and its file is deleted", async () => {
  const { net, path, outcome } = download(4);
  net.last().respond(200).emit("data", Buffer.from("ab"));
  vi.advanceTimersByTime(60_000);
  expect(await outcome).toBe("download_stalled");
  expect(net.last().abort).toHaveBeenCalled();
  expect(existsSync(path)).toBe(false);
});

test.each([
  [404, {}, "http_404"],
  [200, { "content-length": "5" }, "content_length_mismatch"],
])("HTTP %d with %j writes no file", async (status, headers, message) => {
  const { net, path, outcome } = download(4);
  net.last().respond(status, headers as Record<string, string>);
  expect(await outcome).toBe(message);
  expect(existsSync(path)).toBe(false);
});

test.each([
  [404, "not_found"],
  [500, "http_500"],
])("a small request with HTTP %d throws %s", async (status, message) => {
  const send = await loopbackNet((_request, response) => response.writeHead(status).end("x".repeat(100)));
  await expect(httpGetBuffer(URL, 10, send)).rejects.toMatchObject({ message, code: status });
});

test("a small request has a size limit", async () => {
  const send = await loopbackNet((_request, response) => response.end("x".repeat(11)));
  expect((await httpGetBuffer(URL, 11, send)).length).toBe(11);
  await expect(httpGetBuffer(URL, 10, send)).rejects.toThrow("response_too_large");
});
