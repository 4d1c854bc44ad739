import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage } from "node:http";
import { type Answer, answer, Faults, pathOf, readBody } from "../http";
import { listenOnLoopback } from "../loopback";
import type { Clock } from "../types";
import { isPublicKey, isSigned, requestText } from "./signatures";

export interface WhaleIntent {
  intent_id: string;
  verbindung_id: string;
  symbol: string;
  betrag_cents: number;
  sl_bp: number;
  tp_bp: number;
  modus: "live" | "paper";
}

/**
 * Simulates the whale alarm's service, which runs on the user's computer. The service carries out each confirmed trade
 * only once, and only if a registered device has signed the confirmation.
 */
export interface WhaleService {
  readonly port: number;
  /** Adds a trade that the user should confirm. */
  propose(terms?: Partial<WhaleIntent>): WhaleIntent;
  /** The signed contents of all confirmations whose trades were carried out. */
  readonly traded: readonly Record<string, unknown>[];
  /** Forgets all devices, like a newly installed service. */
  forgetDevices(): void;
  /** Makes a route fail, for example "/api/whale/intent" or "GET /api/whale/intent". */
  fail: Faults["fail"];
  close(): Promise<void>;
}

/**
 * The one-time code that registers a device. The real service creates a new code for each device; this one always
 * accepts the same code, but only for one device.
 */
export const DEMO_CODE = "demo-whale-code-0001";
const DEMO_USER = { user_id: "demo", rolle: "user" };

const CHALLENGE_MS = 60_000;
const LONGEST_VALID_MS = 6 * 60_000;

interface Device {
  geraetId: string;
  publicKey: string;
}

export async function startWhaleService(clock: Pick<Clock, "now">): Promise<WhaleService> {
  const faults = new Faults();
  const devices = new Map<string, Device>();
  /** The challenges that weren't used yet. Each is valid for one key, until the time `until`. */
  const challenges = new Map<string, { keyId: string; until: number }>();
  const open = new Map<string, WhaleIntent>();
  const nonces = new Set<string>();
  const traded: Record<string, unknown>[] = [];
  let registrations = 0;

  const isKnown = (user: unknown, device: unknown, key: unknown) =>
    user === DEMO_USER.user_id && typeof key === "string" && devices.get(key)?.geraetId === device;

  function register({ code, geraet_id, key_id, public_key }: Record<string, unknown>): Answer {
    if (typeof geraet_id !== "string" || typeof key_id !== "string" || !isPublicKey(public_key))
      return refuse(400, "Angaben zum Gerät fehlen");
    // The device that used the code may use it again, because the first answer may have been lost.
    const isSpent = devices.size > 0 && devices.get(key_id)?.publicKey !== public_key;
    if (code !== DEMO_CODE || isSpent) return refuse(403, "Einmal-Code ungültig oder schon benutzt");
    devices.set(key_id, { geraetId: geraet_id, publicKey: public_key });
    return { body: { ...DEMO_USER, key_event_id: ++registrations } };
  }

  function issueChallenge({ user_id, geraet_id, key_id }: Record<string, unknown>): Answer {
    if (!isKnown(user_id, geraet_id, key_id)) return refuse(403, "Gerät unbekannt");
    const challenge = randomBytes(32).toString("base64url");
    challenges.set(challenge, { keyId: String(key_id), until: clock.now() + CHALLENGE_MS });
    return { body: { challenge } };
  }

  /** Returns the id of the key that signed this request, or null if the signature isn't valid. */
  function signerOf(request: IncomingMessage, body: string): string | null {
    const [user, device, key = "", challenge = "", signature = ""] = AUTH_HEADERS.map((name) =>
      String(request.headers[name] ?? ""),
    );
    const asked = challenges.get(challenge);
    challenges.delete(challenge);
    if (!isKnown(user, device, key) || asked?.keyId !== key || asked.until < clock.now()) return null;
    const publicKey = devices.get(key)?.publicKey ?? "";
    const text = requestText(request.method ?? "", pathOf(request), challenge, body);
    const isGenuine = /^[\w-]{86}==$/.test(signature) && isSigned(publicKey, text, Buffer.from(signature, "base64url"));
    return isGenuine ? key : null;
  }

  function confirm(keyId: string, { intent_id, nonce, signed_payload, signature }: Record<string, unknown>): Answer {
    const device = devices.get(keyId);
    const bytes = Buffer.from(String(signed_payload), "base64");
    if (!device || !isSigned(device.publicKey, bytes, Buffer.from(String(signature), "base64")))
      return refuse(403, "Unterschrift passt nicht zum Inhalt");
    const payload = jsonOf(bytes.toString("utf8"));
    const expiry = Date.parse(String(payload.ablauf_ts));
    if (!(expiry > clock.now() && expiry < clock.now() + LONGEST_VALID_MS))
      return refuse(410, "Bestätigung abgelaufen");
    if (typeof nonce !== "string" || nonces.has(nonce)) return refuse(409, "Nonce schon verwendet");
    const intent = open.get(String(intent_id));
    if (!intent) return refuse(404, "Meldung nicht mehr offen");
    const expected = {
      aktionstyp: "confirmation",
      nonce,
      user_id: DEMO_USER.user_id,
      geraet_id: device.geraetId,
      ablauf_ts: payload.ablauf_ts,
      ...intent,
    };
    // The signed bytes must be exactly this JSON with sorted keys. Any difference means that the content was changed.
    const sorted = Object.entries(expected).sort(([a], [b]) => (a < b ? -1 : 1));
    if (!bytes.equals(Buffer.from(JSON.stringify(Object.fromEntries(sorted)))))
      return refuse(422, "Inhalt weicht von der Meldung ab");
    nonces.add(nonce);
    open.delete(intent.intent_id);
    traded.push(payload);
    return {};
  }

  async function route(request: IncomingMessage): Promise<Answer> {
    const body = await readBody(request);
    const asked = `${request.method} ${pathOf(request)}`;
    if (asked === "GET /api/whale/gesundheit") return {};
    if (asked === "POST /api/whale/bootstrap") return register(jsonOf(body));
    if (asked === "POST /api/whale/challenge") return issueChallenge(jsonOf(body));
    const signer = signerOf(request, body);
    if (!signer) return refuse(401, "Anfrage nicht gültig unterschrieben");
    if (asked === "GET /api/whale/intent") return { body: { intents: [...open.values()] } };
    if (asked === "POST /api/whale/bestaetigung") return confirm(signer, jsonOf(body));
    return refuse(404, "Unbekannte Anfrage");
  }

  const web = await listenOnLoopback(
    createServer((request, response) => void answer(request, response, faults, () => route(request))),
  );
  return {
    port: web.port,
    propose(terms) {
      const intent: WhaleIntent = {
        intent_id: `wal-${open.size + traded.length + 1}`,
        verbindung_id: "bitget-demo",
        symbol: "BTCUSDT",
        betrag_cents: 5000,
        sl_bp: 150,
        tp_bp: 300,
        modus: "paper",
        ...terms,
      };
      open.set(intent.intent_id, intent);
      return intent;
    },
    traded,
    forgetDevices: () => devices.clear(),
    fail: (path, fault) => faults.fail(path, fault),
    close: () => web.close(),
  };
}

const AUTH_HEADERS = ["x-whale-user", "x-whale-geraet", "x-whale-key", "x-whale-challenge", "x-whale-signature"];

const refuse = (status: number, fehler: string): Answer => ({ status, body: { fehler } });

function jsonOf(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}
