import { steadyNow } from "../../page-api/steady-clock";
import type { LifecycleResult } from "../../page-api/types";
import type { BridgeLog } from "../log/bridge-log";
import { messageOf } from "../log/message-of";
import { type BridgeKey, type BridgeKeyFile, isValidBridgeKey, type KeyStanding } from "./bridge-key-file";
import type { issueBridgeKey } from "./bridge-key-issue";
import { BRIDGE_SERVER_URLS, type BridgeServerChoice, type BridgeServerWahl } from "./bridge-server-wahl";

const ISSUE_THROTTLE_MS = 30_000;
/**
 * The number of lost answers after which only the user may request another key. Each lost answer may have contained a
 * new key, and each new key can make another computer's key invalid.
 */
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
  /** Called when the known key was replaced or forgotten. */
  onKeyGone: () => void;
  log: Pick<BridgeLog, "log" | "warn">;
}

export interface PushOptions {
  /** True to request a new key although a key is known. */
  forceFresh?: boolean;
  /**
   * True to send the key even if the bridge already has it. Needed when the bridge must use another address of its
   * server, because the bridge gets this address only together with the key.
   */
  again?: boolean;
}

export interface KeyPush {
  pushBridgeKey(options?: PushOptions): Promise<LifecycleResult>;
  /** Returns true if a key is in memory, unless the key is known to belong to another user. */
  hasKey(): boolean;
  standing(): KeyStanding | undefined;
  /** Call when the bridge is connected to its server, because the server has then accepted the key. */
  noteAccepted(): void;
  noteUser(userId: string | null): void;
  /** Forgets a key whose user isn't known. Call after a new sign-in, because the key may belong to the former user. */
  forgetUnowned(): void;
  /** Call when the bridge has ended. The next bridge must get the key again. */
  noteEnd(): void;
  /** Stops waiting for a new key from the server, because this wait can take minutes. A late answer is ignored. */
  giveUp(): void;
  /** Resolves when no attempt to send the key is running. */
  settled(): Promise<void>;
  /** Forgets the key. Resolves when the key is deleted from the disk, too. */
  forgetKey(): Promise<void>;
}

interface KeyState {
  /** The key in memory. Null until a key was read from the disk or issued. */
  cached: BridgeKey | null;
  /** The last key that was sent to the running bridge. `isTaken` is true once the bridge has confirmed this key. */
  handed: { key: string; isTaken: boolean } | null;
  /** The time of the last request that returned a new key, by `steadyNow`. */
  issuedAt: number;
  /** The number of requests since `issuedAt` that returned no key, although the server may have issued a key. */
  lostKeys: number;
  /** When the last of these requests ended, by `steadyNow`, and its result. Null if the bridge has ended since. */
  lastLoss: { at: number; result: LifecycleResult } | null;
  /** The signed-in user. Null until the server has named the user. */
  userId: string | null;
}

const WITHOUT_KEY = { cached: null, issuedAt: Number.NEGATIVE_INFINITY, lostKeys: 0, lastLoss: null };
const UNANSWERED: LifecycleResult = { ok: false, reason: "key_unanswered" };

type Step =
  | { act: "return"; result: LifecycleResult }
  | { act: "reuse"; key: BridgeKey }
  | { act: "resend"; key: BridgeKey }
  | { act: "issue" };

/**
 * Decides what `pushBridgeKey` does. `known` is the user's key; null if there is none, or if the user asked for a new
 * key.
 */
function nextStep(state: KeyState, known: BridgeKey | null, { forceFresh, again }: PushOptions, now: number): Step {
  const { cached, handed, issuedAt, lostKeys, lastLoss } = state;
  if (known) {
    // The page asks to send the key each time it loads. If the bridge already has the key, don't send it again, because
    // the bridge would reload its accounts.
    const hasKey = handed?.key === known.key && handed.isTaken;
    return hasKey && !again ? { act: "return", result: { ok: true, reused: true } } : { act: "reuse", key: known };
  }
  // If the last key was issued only seconds ago, send that key again instead of requesting another one.
  if (cached && now - issuedAt < ISSUE_THROTTLE_MS) return { act: "resend", key: cached };
  if (lostKeys >= MOST_LOST && !forceFresh) return { act: "return", result: UNANSWERED };
  // After a lost answer, leave the next request to the automatic retry, even if the page asks for a key while it loads.
  // Otherwise, a few reloads of the page during a short server failure would reach the limit `MOST_LOST`.
  const isTooSoon = lastLoss && now - lastLoss.at < ISSUE_THROTTLE_MS;
  if (isTooSoon && !forceFresh) return { act: "return", result: lastLoss.result };
  return { act: "issue" };
}

/** Finds the user's key in memory, in the key file or on the server, and sends the key to the bridge. */
export function createKeyPush({ getManager, file, issueKey, serverWahl, onKeyGone, log }: KeyPushOptions): KeyPush {
  const state: KeyState = { ...WITHOUT_KEY, handed: null, userId: null };
  let inflight: { push: Promise<LifecycleResult>; userId: string | null } | null = null;
  let giveUp = () => {};

  const info = (text: string) => log.log("lifecycle", text);
  const warn = (text: string) => log.warn("lifecycle", text);
  const isForeign = (owner: string | null) => owner !== null && state.userId !== null && owner !== state.userId;

  /** Runs only one push at a time. A call during a push gets the same result, unless the push was for another user. */
  async function pushBridgeKey(options: PushOptions = {}): Promise<LifecycleResult> {
    const manager = getManager();
    if (!manager) return { ok: false, reason: "no_bridge" };
    if (!manager.isRunning()) return { ok: false, reason: "bridge_not_running" };
    if (inflight) {
      const { push, userId: pushedFor } = inflight;
      const result = await push;
      const servedAnother = isForeign(pushedFor) || isForeign(state.cached?.userId ?? null);
      return servedAnother ? pushBridgeKey(options) : result;
    }
    const push = pushBridgeKeyOnce(options).finally(() => {
      inflight = null;
    });
    inflight = { push, userId: state.userId };
    return push;
  }

  async function pushBridgeKeyOnce(options: PushOptions): Promise<LifecycleResult> {
    const source = state.cached ? "cache" : "userData";
    const known = options.forceFresh ? null : ownKey();
    const now = steadyNow();
    const step = nextStep(state, known, options, now);
    if (step.act === "return") return step.result;
    if (step.act === "issue") return pushNewKey(now);
    if (step.act === "reuse") return reuseKey(step.key, source);
    const pushed = await pushKeyToBridge(step.key);
    return pushed.ok ? { ok: true, throttled: true } : pushed;
  }

  async function reuseKey(key: BridgeKey, source: string): Promise<LifecycleResult> {
    state.cached = key;
    const pushed = await pushKeyToBridge(key);
    if (!pushed.ok) {
      // A failed push doesn't mean that the server refuses the key, so keep the key for the next attempt.
      warn(`pushBridgeKey: Wiederverwendung fehlgeschlagen (${pushed.reason})`);
      return pushed;
    }
    info(`pushBridgeKey: bestehenden Key wiederverwendet (${source})`);
    return { ok: true, reused: true };
  }

  async function pushNewKey(now: number): Promise<LifecycleResult> {
    const owner = state.userId;
    const givenUp = new Promise<Awaited<ReturnType<typeof issueKey>>>((resolve) => {
      giveUp = () => resolve({ ok: false, reason: "given_up", mayHaveRun: true });
    });
    const issued = await Promise.race([issueKey(), givenUp]);
    if (!issued.ok) {
      const { mayHaveRun, ...failure } = issued;
      if (mayHaveRun) {
        state.lostKeys += 1;
        state.lastLoss = { at: steadyNow(), result: failure };
      }
      return mayHaveRun && state.lostKeys >= MOST_LOST && !state.cached ? UNANSWERED : failure;
    }
    const standing = state.cached ? "renewed" : "new";
    // If the signed-in user wasn't known before this request, but is known now, the key belongs to that user.
    const userId = owner ?? state.userId;
    const fresh: BridgeKey = { key: issued.key, serverUrl: issued.serverUrl, userId, standing };
    // Store the key before the push: if the push fails, the next attempt must not have another key issued.
    Object.assign(state, { cached: fresh, issuedAt: now, lostKeys: 0 } satisfies Partial<KeyState>);
    onKeyGone();
    void file.save(fresh);
    return pushKeyToBridge(fresh);
  }

  /**
   * Returns the signed-in user's key from memory or from the disk. Forgets a key of another user: a session can expire
   * without a sign-out, and the next user must not trade with the previous user's key.
   */
  function ownKey(): BridgeKey | null {
    const known = state.cached ?? file.load();
    if (!known) return null;
    if (isForeign(known.userId)) {
      info("pushBridgeKey: anderer Benutzer angemeldet, Key verworfen");
      void forgetKey();
      return null;
    }
    if (known.userId !== null || state.userId === null) return known;
    const owned = { ...known, userId: state.userId };
    state.cached = owned;
    void file.save(owned);
    return owned;
  }

  async function pushKeyToBridge({ key, serverUrl }: BridgeKey): Promise<LifecycleResult> {
    const manager = getManager();
    if (!manager) return { ok: false, reason: "no_bridge" };
    if (!manager.isRunning()) return { ok: false, reason: "bridge_not_running" };
    if (!isValidBridgeKey(key)) return { ok: false, reason: "invalid_key_format" };
    const server = await chooseServer(serverUrl);
    state.handed = { key, isTaken: false };
    try {
      await manager.call("set_bridge_key", { bridge_key: key, server_url: server });
      state.handed = { key, isTaken: true };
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
    Object.assign(state, WITHOUT_KEY);
    onKeyGone();
    return file.delete();
  }

  return {
    pushBridgeKey,
    hasKey: () => state.cached !== null && !isForeign(state.cached.userId),
    standing: () => state.cached?.standing,
    noteAccepted() {
      const { cached, handed } = state;
      if (!cached || cached.key !== handed?.key || cached.standing === "accepted") return;
      state.cached = { ...cached, standing: "accepted" };
      void file.save(state.cached);
    },
    noteUser(userId) {
      state.userId = userId;
    },
    forgetUnowned() {
      if ((state.cached ?? file.load())?.userId === null) void forgetKey();
    },
    noteEnd() {
      state.handed = null;
      state.lastLoss = null;
    },
    giveUp: () => giveUp(),
    async settled() {
      while (inflight) await inflight.push;
    },
    forgetKey,
  };
}
