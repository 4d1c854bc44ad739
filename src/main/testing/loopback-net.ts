import { EventEmitter } from "node:events";
import { createServer, type IncomingMessage, type RequestListener, request } from "node:http";
import type { AddressInfo } from "node:net";
import type { ClientRequestConstructorOptions } from "electron";
import { onTestFinished } from "vitest";
import type { SendRequest } from "../server/http-exchange";

/** The shell's HTTP client for tests: every host's answers come from `handler`, over a real socket. */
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
  private body = "";
  private aborted = false;
  private current: ReturnType<typeof request> | null = null;
  private followed = false;

  constructor(
    private readonly options: ClientRequestConstructorOptions,
    private readonly port: number,
  ) {
    super();
  }

  write(text: string): void {
    this.body += text;
  }

  end(): void {
    const { url, protocol, hostname, path, method = "GET" } = this.options;
    this.send(new URL(url ?? `${protocol}//${hostname}${path}`), method);
  }

  followRedirect(): void {
    this.followed = true;
  }

  abort(): void {
    this.aborted = true;
    this.current?.destroy();
  }

  private send(url: URL, method: string): void {
    const headers = { ...this.options.headers, host: url.host };
    const path = url.pathname + url.search;
    this.current = request({ host: "127.0.0.1", port: this.port, path, method, headers }, (response) => {
      const target = response.headers.location;
      if (target) this.redirect(response, new URL(target, url));
      else this.emit("response", response);
    });
    this.current.on("error", (error) => {
      if (!this.aborted) this.emit("error", error);
    });
    this.current.end(this.body);
  }

  private redirect(response: IncomingMessage, target: URL): void {
    this.followed = this.options.redirect !== "manual";
    this.emit("redirect", response.statusCode, "GET", target.href, response.headers);
    response.resume();
    if (this.aborted) return;
    if (this.followed) this.send(target, "GET");
    else this.emit("error", new Error("Redirect was cancelled"));
  }
}
