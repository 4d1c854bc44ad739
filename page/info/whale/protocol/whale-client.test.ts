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

// This test runs the real modules of the main process, but without Electron.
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
/** Can change a request before it reaches the service. */
let onTheWay: (request: WhaleHttpRequest) => WhaleHttpRequest;
let sent: WhaleHttpRequest[];

/** Returns the service that the terminal uses. */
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

test("each request is signed with its own challenge", async () => {
  const intent = service().propose();
  expect(await client.intents()).toEqual([intent]);
  await client.intents();
  expect(headersOf(0)["x-whale-signature"]).toMatch(/^[\w-]{86}==$/);
  expect(headersOf(0)["x-whale-challenge"]).not.toBe(headersOf(1)["x-whale-challenge"]);
  service().propose({ intent_id: "odd", betrag_cents: 100_001 });
  await expect(client.intents()).rejects.toThrow("Ungueltige Intent-Werte");
});

/** Changes the body of a confirmation after it was signed. */
const forge = (change: (body: Record<string, string>) => void) => (request: WhaleHttpRequest) => {
  if (!request.url.endsWith("bestaetigung")) return request;
  const body = JSON.parse(Buffer.from(request.bodyB64 ?? "", "base64").toString());
  change(body);
  return { ...request, bodyB64: Buffer.from(JSON.stringify(body)).toString("base64") };
};

test("the service rejects a changed byte, a used nonce, an expired confirmation, and a confirmation for another service", async () => {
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

  // The other service doesn't know this device.
  services.reverse();
  await expect(client.confirm(confirmationOf(intent))).rejects.toMatchObject({ status: 403 });
  expect(service().traded).toEqual([]);
});

test("an error is unclear only if the request may have arrived", async () => {
  const intent = service().propose() as WhaleIntent;
  service().fail("/api/whale/challenge", { drop: true, times: 1 });
  await expect(client.confirm(confirmationOf(intent))).rejects.toMatchObject({ status: null, isUnclear: false });
  service().fail("/api/whale/bestaetigung", { status: 502, body: "", times: 1 });
  await expect(client.confirm(confirmationOf(intent))).rejects.toMatchObject({ status: 502, isUnclear: true });
  service().fail("/api/whale/bestaetigung", { loseAnswer: true, times: 1 });
  await expect(client.confirm(confirmationOf(intent))).rejects.toMatchObject({ status: null, isUnclear: true });
  expect(service().traded).toHaveLength(1);
});

test("an error message of the service is shortened, and its invisible characters are escaped", async () => {
  const fehler = `\u202E${"long ".repeat(9000)}`;
  service().fail("/api/whale/intent", { status: 400, body: { fehler } });
  await expect(client.intents()).rejects.toThrow(/^\\u202e[long ]{299}$/);
});
