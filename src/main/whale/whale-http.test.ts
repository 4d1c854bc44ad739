import { expect, test, vi } from "vitest";
import { whaleFetch } from "./whale-http";

const ORIGIN = "http://127.0.0.1:8791/api/whale";
const JSON_TYPE = { "content-type": "application/json" };
const AUTH = Object.fromEntries(
  ["user", "geraet", "key", "challenge", "signature"].map((name) => [`X-Whale-${name}`, "v"]),
);
const health = { url: `${ORIGIN}/gesundheit`, method: "GET", headers: {}, bodyB64: null };
const challenge = { url: `${ORIGIN}/challenge`, method: "POST", headers: JSON_TYPE, bodyB64: "e30=" };
const intent = { url: `${ORIGIN}/intent`, method: "GET", headers: AUTH, bodyB64: null };

test.each([
  [[health], "ungueltige Whale-HTTP-Anfrage"],
  [{ ...health, more: 1 }, "ungueltige Whale-HTTP-Feldmenge"],
  [{ ...health, method: "get" }, "ungueltige Whale-HTTP-Anfrage"],
  [{ ...health, url: "/api/whale/gesundheit" }, "ungueltige Whale-HTTP-URL"],
  [{ ...health, url: "http://localhost:8791/api/whale/gesundheit" }, "Whale-HTTP-Ziel nicht erlaubt"],
  [{ ...health, url: `${ORIGIN}/gesundheit/` }, "Whale-HTTP-Ziel nicht erlaubt"],
  [{ ...health, url: `${ORIGIN}/gesundheit?a` }, "Whale-HTTP-Ziel nicht erlaubt"],
  [{ ...challenge, method: "GET", bodyB64: null }, "Whale-HTTP-Ziel nicht erlaubt"],
  [{ ...health, headers: { cookie: "x" } }, "ungueltige Whale-HTTP-Header"],
  [{ ...health, headers: JSON_TYPE }, "ungueltige Whale-HTTP-Header-Feldmenge"],
  [{ ...challenge, headers: { ...JSON_TYPE, "Content-Type": "x" } }, "doppelter Whale-HTTP-Header"],
  [{ ...challenge, headers: { "content-type": "application/json; charset=utf-8" } }, "Whale-HTTP-POST muss JSON sein"],
  [{ ...intent, bodyB64: "" }, "Whale-HTTP-GET darf keinen Body haben"],
  [{ ...challenge, bodyB64: null }, "ungueltiger Whale-HTTP-Body"],
  [{ ...challenge, bodyB64: Buffer.alloc(65_537).toString("base64") }, "ungueltiger Whale-HTTP-Body"],
])("an invalid request is rejected: %o", async (request, message) => {
  const send = vi.fn();
  await expect(whaleFetch(request, send)).rejects.toThrow(new Error(message));
  expect(send).not.toHaveBeenCalled();
});

test("every response is returned, but of its headers only the content type", async () => {
  const send = vi.fn(async () => new Response("{}", { status: 404, headers: { ...JSON_TYPE, "set-cookie": "a" } }));
  expect(await whaleFetch(intent, send)).toMatchObject({
    status: 404,
    headers: [["content-type", "application/json"]],
    bodyB64: "e30=",
  });
  expect(send).toHaveBeenCalledWith(
    new URL(intent.url),
    expect.objectContaining({ redirect: "error", headers: expect.objectContaining({ "x-whale-user": "v" }) }),
  );
});

test("a response that is too large is rejected", async () => {
  const answer = (bytes: number) => async () => new Response(Buffer.alloc(bytes));
  expect((await whaleFetch(health, answer(65_536))).status).toBe(200);
  await expect(whaleFetch(health, answer(65_537))).rejects.toThrow("Whale-HTTP-Antwort zu gross");
});
