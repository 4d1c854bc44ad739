// @vitest-environment node
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { whaleFetch } from "../../../../src/main/whale/whale-http";
import * as host from "../../../../src/main/whale/whale-store";
import type { WhaleHttpRequest } from "../../../../src/page-api/types";
import { createClock } from "../../../../standins/clock";
import { DEMO_CODE, startWhaleService, type WhaleService } from "../../../../standins/whale";
import { setUpDevice } from "../alarm/set-up";
import { encodeConfirmation, expiryIn5Minutes, newNonce } from "./confirmation";
import { device } from "./device";
import type { WhaleIntent } from "./trade-intent";
import { createWhaleClient, type WhaleClient } from "./whale-client";

// The host's own modules run here, without their shell.
vi.mock("electron", () => ({ app: undefined }));

const storage = {
  isEncryptionAvailable: () => true,
  encryptString: (text: string) => Buffer.from(text).reverse(),
  decryptString: (blob: Buffer) => Buffer.from(blob).reverse().toString(),
};
const clock = createClock(Date.UTC(2026, 0, 1));
let folder: string;
let geraetId: string;
let services: WhaleService[];
let client: WhaleClient;
/** What happens to a request on its way. */
let onTheWay: (request: WhaleHttpRequest) => WhaleHttpRequest;
let sent: WhaleHttpRequest[];

/** The one that runs beside this terminal. */
const service = () => services[0] as WhaleService;
const headersOf = (at: number) => sent.filter(({ url }) => url.endsWith("/intent"))[at]?.headers ?? {};
const confirmationOf = (intent: WhaleIntent, change = {}) =>
  encodeConfirmation({
    aktionstyp: "confirmation",
    nonce: newNonce(),
    user_id: "demo",
    geraet_id: geraetId,
    ablauf_ts: expiryIn5Minutes(clock.now()),
    ...intent,
    ...change,
  });

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "whale-"));
  services = [await startWhaleService(clock), await startWhaleService(clock)];
  sent = [];
  onTheWay = (request) => request;
  const toService: typeof fetch = (url, options) => {
    const address = new URL(String(url));
    address.port = String(service().port);
    return fetch(address, options);
  };
  vi.stubGlobal("window", {
    terminal: {
      whale: {
        status: async () => host.status(storage, folder),
        keyErzeugen: async () => host.keyErzeugen(storage, folder),
        bootstrapAbschliessen: async (user: string, role: string) => host.bootstrapAbschliessen(folder, user, role),
        sign: async (bytes: string) => host.signiere(storage, folder, bytes),
        fetch: async (request: WhaleHttpRequest) => {
          sent.push(request);
          return whaleFetch(onTheWay(request), toService).catch(({ message }) => ({ error: message }));
        },
      },
    },
  });
  await setUpDevice(DEMO_CODE);
  const { identitaet } = await device.status();
  geraetId = identitaet?.geraetId ?? "";
  client = createWhaleClient({ userId: "demo", geraetId, keyId: identitaet?.keyId ?? "" });
});
afterEach(async () => {
  vi.unstubAllGlobals();
  for (const service of services) await service.close();
  rmSync(folder, { recursive: true });
});

test("each request is signed with a challenge of its own", async () => {
  const intent = service().propose();
  expect(await client.intents()).toEqual([intent]);
  await client.intents();
  expect(headersOf(0)["x-whale-signature"]).toMatch(/^[\w-]{86}==$/);
  expect(headersOf(0)["x-whale-challenge"]).not.toBe(headersOf(1)["x-whale-challenge"]);
  service().propose({ intent_id: "odd", betrag_cents: 100_001 });
  await expect(client.intents()).rejects.toThrow("Ungueltige Intent-Werte");
});

/** Another byte in what is sent, in place of what was signed. */
const forge = (change: (body: Record<string, string>) => void) => (request: WhaleHttpRequest) => {
  if (!request.url.endsWith("bestaetigung")) return request;
  const body = JSON.parse(Buffer.from(request.bodyB64 ?? "", "base64").toString());
  change(body);
  return { ...request, bodyB64: Buffer.from(JSON.stringify(body)).toString("base64") };
};

test("a changed byte, a used nonce, a late confirmation and another service all end in a refusal", async () => {
  const intent = service().propose() as WhaleIntent;
  const confirmation = confirmationOf(intent);
  onTheWay = forge((body) => {
    body.signed_payload = Buffer.from(confirmation.text.replace("5000", "9000")).toString("base64");
  });
  await expect(client.confirm(confirmation)).rejects.toMatchObject({ status: 401, isUnclear: false });
  onTheWay = (request) => request;
  await expect(client.confirm(confirmationOf(intent, { betrag_cents: 5001 }))).rejects.toMatchObject({ status: 422 });
  const late = { ablauf_ts: expiryIn5Minutes(clock.now() - 300_001) };
  await expect(client.confirm(confirmationOf(intent, late))).rejects.toThrow("Bestätigung abgelaufen");
  expect(service().traded).toEqual([]);

  await client.confirm(confirmation);
  service().propose({ ...intent });
  await expect(client.confirm(confirmation)).rejects.toThrow("Nonce schon verwendet");
  expect(service().traded).toHaveLength(1);

  // What one service was sent means nothing to the other.
  services.reverse();
  await expect(client.confirm(confirmationOf(intent))).rejects.toMatchObject({ status: 403 });
  expect(service().traded).toEqual([]);
});

test("only what may have arrived is called unclear", async () => {
  const intent = service().propose() as WhaleIntent;
  service().fail("/api/whale/challenge", { drop: true, times: 1 });
  await expect(client.confirm(confirmationOf(intent))).rejects.toMatchObject({ status: null, isUnclear: false });
  service().fail("/api/whale/bestaetigung", { status: 502, body: "", times: 1 });
  await expect(client.confirm(confirmationOf(intent))).rejects.toMatchObject({ status: 502, isUnclear: true });
  service().fail("/api/whale/bestaetigung", { loseAnswer: true, times: 1 });
  await expect(client.confirm(confirmationOf(intent))).rejects.toMatchObject({ status: null, isUnclear: true });
  expect(service().traded).toHaveLength(1);
});

test("the words of a refusal can't turn around what stands beside them, nor push it away", async () => {
  const fehler = `\u202E${"long ".repeat(9000)}`;
  service().fail("/api/whale/intent", { status: 400, body: { fehler } });
  await expect(client.intents()).rejects.toThrow(/^\\u202e[long ]{299}$/);
});
