import type { AddressInfo, Server, Socket } from "node:net";

export interface Loopback {
  port: number;
  /** Closes the server and all open connections. The server alone would wait until the clients have disconnected. */
  close(): Promise<void>;
}

/** Makes the server listen on a free port that can be reached only from this computer. */
export async function listenOnLoopback(server: Server): Promise<Loopback> {
  const sockets = new Set<Socket>();
  server.on("connection", (socket) => {
    sockets.add(socket);
    socket.on("close", () => sockets.delete(socket));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      for (const socket of sockets) socket.destroy();
      return new Promise((resolve) => server.close(() => resolve()));
    },
  };
}
