/** The wire between the host and the bridge program: JSON-RPC 2.0, one compact object a line, UTF-8 in both directions. */

/** Counted in UTF-8 bytes. One answer may hold 5,000 bars or a broker's whole symbol list, of 9,000 symbols and more. */
export const MAX_LINE_BYTES = 8 * 1024 * 1024;
/** It says whose answer a line is. */
const KEPT_BEGINNING = 100;
/** What the program writes to standard error once it serves. */
export const READY_TEXT = "JSON-RPC Server bereit";

/** Any answer shows that the program lives. */
export const PROBE = `{"jsonrpc":"2.0","id":"__ready_probe__","method":"version"}\n`;
export const SHUTDOWN_REQUEST = `{"jsonrpc":"2.0","id":"sh","method":"shutdown"}\n`;

/** In ASCII alone: on Windows a packed program may read its input in the system's own code page. */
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

/** Throws on text that is no JSON; null for a value that is no message of this protocol. */
export function parseMessage(line: string): BridgeMessage | null {
  const value = JSON.parse(line);
  return typeof value === "object" && value !== null && value.jsonrpc === "2.0" ? value : null;
}

/** Whatever carries an `id`, null included, is a response. */
export function isNotification(message: BridgeMessage): message is BridgeNotification {
  return !("id" in message) && "method" in message && typeof message.method === "string";
}

export function isOversized(line: string): boolean {
  // No character takes more than three bytes per unit, so that short lines needn't be counted.
  return line.length * 3 > MAX_LINE_BYTES && Buffer.byteLength(line) > MAX_LINE_BYTES;
}

/** Which request a line answers that is too long to be parsed. */
export const answeredId = (line: string): string | undefined =>
  /^{\s*(?:"jsonrpc":\s*"2.0",\s*)?"id":\s*"?(\w+)/.exec(line)?.[1];

/**
 * Cuts a stream into lines. Each piece is searched once and each line joined once, however many pieces it came in.
 * An unfinished line longer than `limit` characters keeps only its beginning and its last `keep`.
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

  /** The line that has no end yet. */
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
