import { expect, test } from "vitest";
import { killStaleBridgeProcesses } from "./stale-bridges";

async function cleanUp(platform: NodeJS.Platform, list?: string) {
  const kills: string[] = [];
  const lines: string[] = [];
  const write = (_scope: string, line: unknown) => lines.push(String(line));
  const isAlone = await killStaleBridgeProcesses({
    platform,
    log: { log: write, warn: write },
    run: async (command, args) => {
      if (command === "powershell.exe") {
        if (list === undefined) throw new Error("no PowerShell");
        return list;
      }
      if (args.includes("12")) throw Object.assign(new Error("already gone"), { code: 128 });
      if (args.includes("13")) throw Object.assign(new Error("access denied"), { code: 1 });
      kills.push(args.join(" "));
      return "";
    },
  });
  return { isAlone, kills, lines };
}

test("each left-over bridge is ended once, together with its child processes", async () => {
  expect(await cleanUp("win32", "11\r\n11\r\n12\r\n\r\nxy\r\n")).toEqual({
    isAlone: true,
    kills: ["/F /T /PID 11"],
    lines: ["stale-reap: verwaiste Terminal-Bridge PID=11 beendet (vor Spawn)"],
  });
  expect(await cleanUp("win32", "")).toEqual({ isAlone: true, kills: [], lines: [] });
  expect(await cleanUp("darwin", "11")).toEqual({ isAlone: true, kills: [], lines: [] });
});

test("a left-over bridge is reported if ending it or reading the list of processes fails", async () => {
  expect(await cleanUp("win32", "13")).toMatchObject({ isAlone: false, kills: [] });
  expect(await cleanUp("win32")).toMatchObject({ isAlone: false, kills: [] });
});
