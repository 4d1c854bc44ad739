import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app, shell } from "electron";
import { redact } from "./redact";

const MAX_BYTES = 5 * 1024 * 1024;
const MAX_BACKUPS = 3;
const MAX_TAIL_LINE = 300;

type Level = "INFO" | "WARN" | "ERROR";
/** Writes a line. Returns false if the line could not be written, but most callers ignore this. */
type Write = (scope: string, ...parts: unknown[]) => unknown;

export interface Logger {
  /** Creates the log folder. Calling this is optional, because writing the first log line creates the folder, too. */
  init(): void;
  /** Masks secrets in objects, but writes strings unchanged. So pass data that may contain secrets as an object. */
  log: Write;
  warn: Write;
  error: Write;
  /** Returns the last lines of the current file, each cut to 300 characters. */
  tail(lines: number): string[];
  openLogDir(): boolean;
}

/** Creates the main process's log. The log writes synchronously, limits its size, and never throws. */
export function createLogger(dataFolder: () => string, openPath: (path: string) => unknown): Logger {
  let folder: string | null = null;
  let file: string | null = null;
  let size = 0;

  function init(): void {
    if (file) return;
    try {
      folder = join(baseFolder(dataFolder), "logs");
      mkdirSync(folder, { recursive: true });
      const path = join(folder, "main.log");
      size = sizeOf(path);
      file = path;
    } catch {
      // Ignore the error: the next log line tries again to open the log.
    }
  }

  function write(level: Level, scope: string, parts: unknown[]): boolean {
    init();
    if (!folder || !file) return false;
    try {
      const line = formatLine(level, scope, parts);
      const bytes = Buffer.byteLength(line);
      if (size + bytes > MAX_BYTES) {
        rotate(folder);
        size = sizeOf(file);
      }
      appendFileSync(file, line);
      size += bytes;
      return true;
    } catch {
      // Ignore the error: a full disk must not stop trading.
      return false;
    }
  }

  return {
    init,
    log: (scope, ...parts) => write("INFO", scope, parts),
    warn: (scope, ...parts) => write("WARN", scope, parts),
    error: (scope, ...parts) => write("ERROR", scope, parts),
    tail(lines) {
      if (!file) return [];
      try {
        const all = readFileSync(file, "utf8").split(/\r?\n/).filter(Boolean);
        return all.slice(-Math.max(1, Math.trunc(lines) || 1)).map((line) => line.slice(0, MAX_TAIL_LINE));
      } catch {
        return [];
      }
    },
    openLogDir() {
      if (!folder) return false;
      try {
        openPath(folder);
        return true;
      } catch {
        return false;
      }
    },
  };
}

function baseFolder(dataFolder: () => string): string {
  try {
    const folder = dataFolder();
    if (folder) return folder;
  } catch {
    // Electron isn't running, so there is no data folder.
  }
  return join(tmpdir(), "brantel-terminal");
}

const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

/**
 * Renames the full log file to `main.1.log` and deletes the oldest copy. If the log file can't be renamed, for example
 * because another program is reading it on Windows, no copy is deleted.
 */
function rotate(folder: string): void {
  const copy = (number: number) => join(folder, `main.${number}.log`);
  try {
    // If `main.0.log` exists, an earlier rotation was interrupted. Finish that rotation first.
    if (!existsSync(copy(0))) renameSync(join(folder, "main.log"), copy(0));
    // Rename only the copies before the first free number. If there are copies after it, an earlier rotation renamed
    // them before it was interrupted.
    let last = 1;
    while (last < MAX_BACKUPS && existsSync(copy(last))) last++;
    for (let number = last; number >= 1; number--) {
      // Windows refuses to rename a file to the name of an existing file.
      rmSync(copy(number), { force: true });
      renameSync(copy(number - 1), copy(number));
    }
  } catch {
    // Ignore the error: the next log line tries the rotation again.
  }
}

function formatLine(level: Level, scope: string, parts: unknown[]): string {
  const head = `[${timestamp(new Date())}] [${level}] [${scope}]`;
  try {
    return `${head} ${parts.map(partText).join(" ")}\n`;
  } catch {
    return `${head} <log-format-error>\n`;
  }
}

function partText(part: unknown): string {
  if (part === undefined) return "";
  if (typeof part === "string") return part;
  try {
    return JSON.stringify(redact(part)) ?? String(part);
  } catch {
    return String(part);
  }
}

function timestamp(date: Date): string {
  const pad = (value: number, digits = 2) => String(value).padStart(digits, "0");
  const day = `${date.getFullYear()}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`;
  const time = `${pad(date.getHours())}:${pad(date.getMinutes())}:${pad(date.getSeconds())}`;
  return `${day} ${time}.${pad(date.getMilliseconds(), 3)}`;
}

export const { init, log, warn, error, tail, openLogDir } = createLogger(
  () => app.getPath("userData"),
  (path) => shell.openPath(path),
);
