import { WHALE_SERVICE_ORIGIN } from "../../../../src/page-api/hosts";
import { isRecord } from "../../../../src/page-api/is-record";
import type { WhaleIdentity } from "../../../../src/page-api/types";
import { parseJson } from "../../../state/storage/local-storage";
import { visible } from "../visible-text";
import { base64ToBytes, bytesToBase64, bytesToBase64Url, sha256Hex, utf8 } from "./bytes";
import type { Confirmation } from "./confirmation";
import { device, fromHost } from "./device";
import { isIdText, validateWhaleIntent, type WhaleIntent } from "./trade-intent";
import { messageOf, WhaleError } from "./whale-error";

/** A device that is registered with the whale service, and the user that it belongs to. */
export type RegisteredDevice = Pick<WhaleIdentity, "geraetId" | "keyId"> & { userId: string };

export interface WhaleClient {
  /** Returns the trades that wait for a confirmation. Throws if any of them is invalid. */
  intents(): Promise<WhaleIntent[]>;
  /** Signs and sends exactly the text that the user has read in the preview. The service then makes the trade. */
  confirm(confirmation: Confirmation): Promise<void>;
}

const JSON_TYPE = { "content-type": "application/json" };
const CHALLENGE = /^[A-Za-z0-9_-]{43}$/;
/** A longer error message is cut off, because it would push the buttons out of view. */
const LONGEST_REASON = 300;
const NOTHING = new Uint8Array(0);

export function createWhaleClient(identity: RegisteredDevice): WhaleClient {
  const { userId, geraetId, keyId } = identity;

  /** Requests a challenge. Each challenge is valid for only one request. */
  async function newChallenge(): Promise<string> {
    const body = jsonBytes({ user_id: userId, geraet_id: geraetId, key_id: keyId });
    const { status, data } = await ask("POST", "challenge", JSON_TYPE, body);
    const challenge = isRecord(data) ? data.challenge : null;
    if (!isOk(status) || typeof challenge !== "string" || !CHALLENGE.test(challenge))
      throw new WhaleError("Challenge abgelehnt", status);
    return challenge;
  }

  async function signedRequest(method: Method, route: string, body?: Uint8Array<ArrayBuffer>): Promise<unknown> {
    const challenge = await newChallenge();
    const lines = [method, pathOf(route), challenge, await sha256Hex(body ?? NOTHING)];
    const headers = {
      "x-whale-user": userId,
      "x-whale-geraet": geraetId,
      "x-whale-key": keyId,
      "x-whale-challenge": challenge,
      "x-whale-signature": bytesToBase64Url(await device.sign(utf8(lines.join("\n")))),
      ...(body && JSON_TYPE),
    };
    // If no answer comes, the error is marked as unclear, because the request may have arrived.
    const { status, data } = await ask(method, route, headers, body, true);
    if (!isOk(status)) throw new WhaleError(reasonIn(data) ?? "Anfrage abgelehnt", status, status >= 500);
    return data;
  }

  return {
    async intents() {
      const answer = await signedRequest("GET", "intent");
      if (!isRecord(answer) || !Array.isArray(answer.intents)) throw new Error("Intent-Antwort ohne Liste");
      return answer.intents.map(validateWhaleIntent);
    },
    async confirm({ payload: { intent_id, nonce }, bytes }) {
      const signature = bytesToBase64(await device.sign(bytes));
      const body = jsonBytes({ intent_id, nonce, signed_payload: bytesToBase64(bytes), signature });
      await signedRequest("POST", "bestaetigung", body);
    },
  };
}

export async function isServiceRunning(): Promise<boolean> {
  const { status } = await ask("GET", "gesundheit", {});
  return isOk(status);
}

/** Registers the device with the whale service, for the owner of the one-time code. */
export async function registerDevice(
  code: string,
  { geraetId, keyId, publicKeyB64 }: { geraetId: string; keyId: string; publicKeyB64: string },
): Promise<{ userId: string; role: string }> {
  const body = jsonBytes({ code, geraet_id: geraetId, key_id: keyId, public_key: publicKeyB64 });
  const { status, data } = await ask("POST", "bootstrap", JSON_TYPE, body);
  const { user_id, rolle, key_event_id } = isRecord(data) ? data : {};
  if (
    !isOk(status) ||
    !isIdText(user_id) ||
    !isIdText(rolle) ||
    !(Number.isInteger(key_event_id) && Number(key_event_id) > 0)
  )
    throw new WhaleError(reasonIn(data) ?? "Bootstrap abgelehnt", status);
  return { userId: user_id, role: rolle };
}

type Method = "GET" | "POST";

const pathOf = (route: string) => `/api/whale/${route}`;

/**
 * Sends a request to the whale service through the main process. The page can't reach the service itself, and the main
 * process lets only certain requests through.
 */
async function ask(
  method: Method,
  route: string,
  headers: Record<string, string>,
  body?: Uint8Array,
  isUnclear = false,
): Promise<{ status: number; data: unknown }> {
  const request = {
    url: WHALE_SERVICE_ORIGIN + pathOf(route),
    method,
    headers,
    bodyB64: body ? bytesToBase64(body) : null,
  };
  try {
    const { status, bodyB64 } = await fromHost((whale) => whale.fetch(request));
    return { status, data: parseJson(new TextDecoder().decode(base64ToBytes(bodyB64))) };
  } catch (error) {
    throw new WhaleError(messageOf(error), null, isUnclear);
  }
}

const isOk = (status: number) => status >= 200 && status < 300;
const jsonBytes = (record: object) => utf8(JSON.stringify(record));
const reasonIn = (data: unknown) =>
  isRecord(data) && "fehler" in data ? visible(String(data.fehler).slice(0, LONGEST_REASON)) : null;
