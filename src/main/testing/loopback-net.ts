import { EventEmitter } from "node:events";
import { createServer, type IncomingMessage, type RequestListener, request } from "node:http";
import type { AddressInfo } from "node:net";
import type { ClientRequestConstructorOptions } from "electron";
import { onTestFinished } from "vitest";
import type { SendRequest } from "../server/http-exchange";

/** Electron's HTTP client for tests. `handler` answers the requests to all hosts, over a real socket. */
export async function loopbackNet(handler: RequestListener): Promise<SendRequest> {
  const server = createServer(handler);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return ((options: ClientRequestConstructorOptions) => new LoopbackRequest(options, port)) as unknown as SendRequest;
}

class LoopbackRequest extends EventEmitter {
  private _body = "";
  private _aborted = false;
  private _current: ReturnType<typeof request> | null = null;
  private _followed = false;

  constructor(
    private readonly _options: ClientRequestConstructorOptions,
    private readonly _port: number,
  ) {
    super();
  }

  write(text: string): void {
    this._body += text;
  }

  end(): void {
    const { url, protocol, hostname, path, method = "GET" } = this._options;
    this._send(new URL(url ?? `${protocol}//${hostname}${path}`), method);
  }

  followRedirect(): void {
    this._followed = true;
  }

  abort(): void {
    this._aborted = true;
    this._current?.destroy();
  }

  private _send(url: URL, method: string): void {
    const headers = { ...this._options.headers, host: url.host };
    const path = url.pathname + url.search;
    this._current = request({ host: "127.0.0.1", port: this._port, path, method, headers }, (response) => {
      const target = response.headers.location;
      if (target) this._redirect(response, new URL(target, url));
      else this.emit("response", response);
    });
    this._current.on("error", (error) => {
      if (!this._aborted) this.emit("error", error);
    });
    this._current.end(this._body);
  }

  private _redirect(response: IncomingMessage, target: URL): void {
    this._followed = this._options.redirect !== "manual";
    this.emit("redirect", response.statusCode, "GET", target.href, response.headers);
    response.resume();
    if (this._aborted) return;
    if (this._followed) this._send(target, "GET");
    else this.emit("error", new Error("Redirect was cancelled"));
  }
}
