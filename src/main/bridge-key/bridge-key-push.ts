import { steadyNow } from "../../page-api/steady-clock";
import type { LifecycleResult } from "../../page-api/types";
import type { BridgeLog } from "../log/bridge-log";
import { messageOf } from "../log/message-of";
import { type BridgeKey, type BridgeKeyFile, isValidBridgeKey, type KeyStanding } from "./bridge-key-file";
import type { issueBridgeKey } from "./bridge-key-issue";
import { BRIDGE_SERVER_URLS, type BridgeServerChoice, type BridgeServerWahl } from "./bridge-server-wahl";

const ISSUE_THROTTLE_MS = 30_000;
/** By as many keys that nobody got the server may have signed out other computers: only the user asks for a further one. */
const MOST_LOST = 2;

export interface PushTarget {
  isRunning(): boolean;
  call(method: string, params: Record<string, unknown>): Promise<unknown>;
}

export interface KeyPushOptions {
  getManager: () => PushTarget | null;
  file: BridgeKeyFile;
  issueKey: () => ReturnType<typeof issueBridgeKey>;
  serverWahl: BridgeServerWahl;
  /** The key that was known is of no more use: another one was issued, or it was forgotten. */
  onKeyGone: () => void;
  log: Pick<BridgeLog, "log" | "warn">;
}

export interface PushOptions {
  /** Asks the server even though a key is known. */
  forceFresh?: boolean;
  /** Also when the bridge has this key: it is to take another server. */
  again?: boolean;
}

export interface KeyPush {
  pushBridgeKey(options?: PushOptions): Promise<LifecycleResult>;
  /** Whether memory holds a key, and not one of another user. */
  hasKey(): boolean;
  standing(): KeyStanding | undefined;
  /** The server has let the bridge in. */
  noteAccepted(): void;
  noteUser(userId: string | null): void;
  /** The bridge has ended, and with it whatever it was handed. */
  noteEnd(): void;
  /** Waits no longer for a key of the server, which may take minutes to fail; what it still answers is dropped. */
  giveUp(): void;
  /** Completes when no push is in flight. */
  settled(): Promise<void>;
  /** Completes once the key is gone from the disk as well. */
  forgetKey(): Promise<void>;
}

/** Finds the key (in memory, in the file, at last at the server) and hands it to the bridge. */
export function createKeyPush({ getManager, file, issueKey, serverWahl, onKeyGone, log }: KeyPushOptions): KeyPush {
  let cached: BridgeKey | null = null;
  /** What the bridge that runs now was given last. Until it has answered, nobody knows which key it has. */
  let handed: { key: string; isTaken: boolean } | null = null;
  let lastKeyFetch = Number.NEGATIVE_INFINITY;
  let lostKeys = 0;
  let giveUp = () => {};
  let inflight: { push: Promise<LifecycleResult>; userId: string | null } | null = null;
  /** Who is signed in, as far as the server named the user. */
  let userId: string | null = null;

  const info = (text: string) => log.log("lifecycle", text);
  const warn = (text: string) => log.warn("lifecycle", text);
  const isForeign = (owner: string | null) => owner !== null && userId !== null && owner !== userId;

  /** At most one push at a time: whoever asks meanwhile shares its result, unless it serves another user. */
  async function pushBridgeKey(options: PushOptions = {}): Promise<LifecycleResult> {
    const manager = getManager();
    if (!manager) return { ok: false, reason: "no_bridge" };
    if (!manager.isRunning()) return { ok: false, reason: "bridge_not_running" };
    if (inflight) {
      const { push, userId: pushedFor } = inflight;
      const result = await push;
      const servedAnother = isForeign(pushedFor) || isForeign(cached?.userId ?? null);
      return servedAnother ? pushBridgeKey(options) : result;
    }
    const push = pushBridgeKeyOnce(options).finally(() => {
      inflight = null;
    });
    inflight = { push, userId };
    return push;
  }

  async function pushBridgeKeyOnce({ forceFresh, again }: PushOptions): Promise<LifecycleResult> {
    const source = cached ? "cache" : "userData";
    const known = forceFresh ? null : ownKey();
    if (known) {
      // Every load of the page asks for a start; its accounts must not be reloaded in the middle of a trade.
      if (known.key === handed?.key && handed.isTaken && !again) return { ok: true, reused: true };
      cached = known;
      const pushed = await pushKeyToBridge(known);
      if (!pushed.ok) {
        // It says nothing about the key: the next attempt pushes the same one.
        warn(`pushBridgeKey: Wiederverwendung fehlgeschlagen (${pushed.reason})`);
        return pushed;
      }
      info(`pushBridgeKey: bestehenden Key wiederverwendet (${source})`);
      return { ok: true, reused: true };
    }
    const since = steadyNow();
    if (since - lastKeyFetch < ISSUE_THROTTLE_MS) {
      if (!cached) return { ok: false, reason: "throttled", throttled: true };
      const pushed = await pushKeyToBridge(cached);
      return pushed.ok ? { ok: true, throttled: true } : pushed;
    }
    const unanswered = { ok: false, reason: "key_unanswered" };
    if (lostKeys >= MOST_LOST && !forceFresh) return unanswered;
    const owner = userId;
    const givenUp = new Promise<Awaited<ReturnType<typeof issueKey>>>((resolve) => {
      giveUp = () => resolve({ ok: false, reason: "given_up", mayHaveRun: true });
    });
    const issued = await Promise.race([issueKey(), givenUp]);
    if (!issued.ok) {
      const { mayHaveRun, ...failure } = issued;
      if (mayHaveRun) lostKeys += 1;
      return mayHaveRun && lostKeys >= MOST_LOST && !cached ? unanswered : failure;
    }
    lostKeys = 0;
    lastKeyFetch = since;
    // Kept before the push: should that fail, the next attempt must not have another key issued.
    const standing = cached ? "renewed" : "new";
    const fresh: BridgeKey = { key: issued.key, serverUrl: issued.serverUrl, userId: owner, standing };
    cached = fresh;
    onKeyGone();
    void file.save(fresh);
    return pushKeyToBridge(fresh);
  }

  /** A session can end without a sign-out. The next user's trades must not run on the former one's key. */
  function ownKey(): BridgeKey | null {
    const known = cached ?? file.load();
    if (!known) return null;
    if (isForeign(known.userId)) {
      info("pushBridgeKey: anderer Benutzer angemeldet, Key verworfen");
      void forgetKey();
      return null;
    }
    if (known.userId !== null || userId === null) return known;
    const owned = { ...known, userId };
    void file.save(owned);
    return owned;
  }

  async function pushKeyToBridge({ key, serverUrl }: BridgeKey): Promise<LifecycleResult> {
    const manager = getManager();
    if (!manager) return { ok: false, reason: "no_bridge" };
    if (!manager.isRunning()) return { ok: false, reason: "bridge_not_running" };
    if (!isValidBridgeKey(key)) return { ok: false, reason: "invalid_key_format" };
    const server = await chooseServer(serverUrl);
    handed = { key, isTaken: false };
    try {
      await manager.call("set_bridge_key", { bridge_key: key, server_url: server });
      handed = { key, isTaken: true };
      return { ok: true };
    } catch (error) {
      return { ok: false, reason: "rpc_failed", error: messageOf(error) };
    }
  }

  async function chooseServer(suggestion: string | null): Promise<string> {
    let choice: BridgeServerChoice;
    try {
      choice = await serverWahl.waehleBridgeServerUrl(suggestion);
    } catch (error) {
      warn(`bridge-server-wahl fehlgeschlagen: ${messageOf(error)}`);
      choice = { url: BRIDGE_SERVER_URLS[0] as string, ausweich: false, geprueft: [], quelle: "fehler" };
    }
    const { url, ausweich, geprueft, quelle } = choice;
    if (quelle !== "merker") {
      const detour = ausweich ? " (AUSWEICH, Haupt-Host nicht erreichbar)" : "";
      const probed = geprueft.length > 0 ? ` geprueft=${geprueft.join(",")}` : "";
      info(`bridge-server-wahl: ${quelle} → ${url}${detour}${probed}`);
    }
    return url;
  }

  function forgetKey(): Promise<void> {
    cached = null;
    onKeyGone();
    lastKeyFetch = Number.NEGATIVE_INFINITY;
    lostKeys = 0;
    return file.delete();
  }

  return {
    pushBridgeKey,
    hasKey: () => cached !== null && !isForeign(cached.userId),
    standing: () => cached?.standing,
    noteAccepted() {
      if (!cached || cached.key !== handed?.key || cached.standing === "accepted") return;
      cached = { ...cached, standing: "accepted" };
      void file.save(cached);
    },
    noteUser(id) {
      userId = id;
    },
    noteEnd() {
      handed = null;
    },
    giveUp: () => giveUp(),
    async settled() {
      while (inflight) await inflight.push;
    },
    forgetKey,
  };
}
