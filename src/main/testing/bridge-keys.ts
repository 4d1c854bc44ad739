/** For tests: the modules for the bridge's key and lifecycle, with a fake bridge and a fake server. */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ApiFetchResult, BridgeLifecycleState, BridgeStatusSnapshot } from "../../page-api/types";
import { createBridgeKeys } from "../bridge-key/bridge-key";
import { createKeyStatusReporter } from "../bridge-key/bridge-key-status";

export class FakeManager {
  state: BridgeLifecycleState = "idle";
  lastStatus: BridgeStatusSnapshot | null = null;
  /** The calls that the bridge received, in order. */
  readonly log: string[] = [];
  onState: (state: BridgeLifecycleState) => void = () => {};
  /** Tests replace these functions to delay an operation or to make it fail. */
  starting: () => Promise<void> = async () => {};
  stopping: () => Promise<void> = async () => {};
  calling: (params: Record<string, unknown>) => Promise<unknown> = async () => ({});

  getState = () => this.state;
  isRunning = () => this.state === "running";
  getLastStatus = () => this.lastStatus;
  enter(state: BridgeLifecycleState) {
    this.state = state;
    this.onState(state);
  }
  async start() {
    if (this.isRunning()) return;
    this.log.push("start");
    this.enter("starting");
    try {
      await this.starting();
    } catch (error) {
      this.enter("error");
      throw error;
    }
    this.enter("running");
  }
  async stop() {
    this.log.push("stop");
    this.enter("idle");
    await this.stopping();
  }
  async call(_method: string, params: Record<string, unknown>) {
    this.log.push(`key ${String(params.bridge_key).slice(0, 5)}`);
    return this.calling(params);
  }
}

export function createKeyFixture() {
  const folder = mkdtempSync(join(tmpdir(), "bridge-key-"));
  const manager = new FakeManager();
  const server = { issued: 0, answer: null as ApiFetchResult | null, hold: async () => {}, isUp: true };
  const reports: string[] = [];
  const status = createKeyStatusReporter(({ quelle, reason }) => reports.push(`${quelle} ${reason ?? "ok"}`));
  // Reversed strings replace the system's encryption. The tests only need a result that differs from the input.
  const flip = (text: string) => [...text].reverse().join("");
  const encryption = {
    available: true,
    isEncryptionAvailable: () => encryption.available,
    encryptString: (text: string) => Buffer.from(flip(text)),
    decryptString: (bytes: Buffer) => flip(bytes.toString()),
  };
  const silent = { log: () => {}, warn: () => {}, error: () => {} };

  /** Creates the keys as a new run of the program does. All runs use the same data folder. */
  const createKeys = () =>
    createBridgeKeys({
      getManager: () => manager,
      status,
      encryption,
      dataFolder: () => folder,
      log: silent,
      isServerUp: async () => server.isUp,
      serverWahl: {
        waehleBridgeServerUrl: async () => ({ url: "wss://main/ws", ausweich: false, geprueft: [], quelle: "merker" }),
        vergissBridgeServerWahl: () => manager.log.push("choose server again"),
      },
      internalApiFetch: async () => {
        server.issued += 1;
        const key = `key-${server.issued}-${"x".repeat(16)}`;
        await server.hold();
        return server.answer ?? { status: 200, ok: true, data: { key, serverUrl: "wss://main/ws" } };
      },
    });

  return {
    manager,
    server,
    reports,
    status,
    encryption,
    silent,
    createKeys,
    folder,
    files: () => readdirSync(folder),
    dispose: () => rmSync(folder, { recursive: true, force: true }),
  };
}
