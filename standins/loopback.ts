import type { AddressInfo, Server, Socket } from "node:net";

export interface Loopback {
  port: number;
  /** Breaks every open connection; a server alone would wait for their end. */
  close(): Promise<void>;
}

/** Lets the server listen on a free port that only this machine reaches. */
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
