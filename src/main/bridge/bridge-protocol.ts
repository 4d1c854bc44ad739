/**
 * The protocol between the main process and the bridge program: JSON-RPC 2.0 in UTF-8, with one JSON object per line.
 */

/**
 * The size limit for a line, in UTF-8 bytes. A response can contain 5,000 bars, or all symbols of a broker (9,000 and
 * more).
 */
export const MAX_LINE_BYTES = 8 * 1024 * 1024;
/** The number of characters to keep from the start of a shortened line, because they contain the request's id. */
const KEPT_BEGINNING = 100;
/** The text that the program writes to standard error when it is ready. */
export const READY_TEXT = "JSON-RPC Server bereit";

/** A request without side effects. Any response shows that the program is working. */
export const PROBE = `{"jsonrpc":"2.0","id":"__ready_probe__","method":"version"}\n`;
export const SHUTDOWN_REQUEST = `{"jsonrpc":"2.0","id":"sh","method":"shutdown"}\n`;

/** Encodes a request in ASCII, because the bridge's .exe file for Windows may not read its input as UTF-8. */
export function encodeRequest(id: string, method: string, params: Record<string, unknown>): string {
  const text = JSON.stringify({ jsonrpc: "2.0", id, method, params });
  return `${text.replace(/[\u0080-\uffff]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`)}\n`;
}

export interface BridgeNotification {
  jsonrpc: "2.0";
  method: string;
  params?: unknown;
}
export interface BridgeResponse {
  jsonrpc: "2.0";
  id?: unknown;
  result?: unknown;
  error?: { code?: unknown; message?: unknown } | null;
}
export type BridgeMessage = BridgeNotification | BridgeResponse;

/** Throws if the line isn't JSON. Returns null if the JSON isn't a message of this protocol. */
export function parseMessage(line: string): BridgeMessage | null {
  const value = JSON.parse(line);
  return typeof value === "object" && value !== null && value.jsonrpc === "2.0" ? value : null;
}

/** Returns true for a notification. A message with an `id` is a response, even if the id is null. */
export function isNotification(message: BridgeMessage): message is BridgeNotification {
  return !("id" in message) && "method" in message && typeof message.method === "string";
}

export function isOversized(line: string): boolean {
  // `length` counts UTF-16 units, which take at most three bytes each. So the bytes of a short line needn't be counted.
  return line.length * 3 > MAX_LINE_BYTES && Buffer.byteLength(line) > MAX_LINE_BYTES;
}

/** Returns the id of the request that this line answers, for lines that are too long to be parsed. */
export const answeredId = (line: string): string | undefined =>
  /^{\s*(?:"jsonrpc":\s*"2.0",\s*)?"id":\s*"?(\w+)/.exec(line)?.[1];

/**
 * Splits a stream into lines. Each chunk is searched only once, and the chunks of a line are joined only once. If an
 * unfinished line gets longer than `limit`, only its first `KEPT_BEGINNING` and its last `keep` characters are kept.
 */
export class LineSplitter {
  private _pieces: string[] = [];
  private _length = 0;

  constructor(
    private readonly _limit: number,
    private readonly _keep: number,
  ) {}

  push(text: string, onLine: (line: string) => void): void {
    let start = 0;
    for (let end = text.indexOf("\n"); end !== -1; end = text.indexOf("\n", start)) {
      const line = this._take(text.slice(start, end));
      start = end + 1;
      if (line !== "") onLine(line);
    }
    if (start < text.length) this._add(start === 0 ? text : text.slice(start));
  }

  /** Returns the unfinished last line. */
  rest(): string {
    return this._pieces.join("");
  }

  private _take(end: string): string {
    let line = end;
    if (this._length > 0) {
      this._pieces.push(end);
      line = this._pieces.join("");
      this._pieces = [];
      this._length = 0;
    }
    return line.endsWith("\r") ? line.slice(0, -1) : line;
  }

  private _add(piece: string): void {
    this._pieces.push(piece);
    this._length += piece.length;
    if (this._length <= this._limit) return;
    const rest = this.rest();
    this._pieces = [rest.slice(0, KEPT_BEGINNING), rest.slice(-this._keep)];
    this._length = this._keep;
  }
}
