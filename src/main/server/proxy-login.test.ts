import { EventEmitter } from "node:events";
import type { App, AuthInfo } from "electron";
import { expect, test, vi } from "vitest";
import { steadyNow } from "../../page-api/steady-clock";
import type { ProxyUser } from "../desktop/proxy-box";
import { answerProxies, askAgain, hasProxyTurnedAway, proxyLogin } from "./proxy-login";

const PROXY = { isProxy: true, host: "proxy.test", port: 8080 } as AuthInfo;
const USER = { name: "trader", password: "secret" };

test("a user who declined is asked again only when a page is opened, and one answer serves all requests", async () => {
  const ask = vi.fn(async (): Promise<ProxyUser | null> => null);
  const shell = new EventEmitter();
  answerProxies(shell as unknown as App, ask);
  const login = async (details: object, info = PROXY) => {
    const [prevented, answer] = [vi.fn(), vi.fn()];
    shell.emit("login", { preventDefault: prevented }, {}, { firstAuthAttempt: true, ...details }, info, answer);
    if (info.isProxy) await vi.waitFor(() => expect(answer).toHaveBeenCalledOnce());
    return { prevented, given: answer.mock.lastCall };
  };

  // A website that asks for a sign-in isn't a proxy.
  expect((await login({}, { ...PROXY, isProxy: false })).prevented).not.toHaveBeenCalled();
  expect((await login({})).given).toEqual([]);
  const answer = vi.fn();
  await proxyLogin(ask)(PROXY, answer);
  expect(answer).toHaveBeenCalledExactlyOnceWith();
  expect(ask).toHaveBeenCalledOnce();
  expect([hasProxyTurnedAway(0), hasProxyTurnedAway(steadyNow() + 1)]).toEqual([true, false]);
  askAgain();
  await login({});
  expect(ask).toHaveBeenCalledTimes(2);

  ask.mockResolvedValue(USER);
  const answers = await Promise.all([login({ isRequestForNavigation: true }), login({}), login({})]);
  expect(answers.map(({ given }) => given)).toEqual(answers.map(() => ["trader", "secret"]));
  expect(ask).toHaveBeenCalledTimes(3);

  // The proxy has refused this answer, so the user must be asked again. Otherwise the same answer would be sent
  // forever.
  await login({ firstAuthAttempt: false });
  expect(ask).toHaveBeenLastCalledWith("proxy.test", true);
});

test("a password is sent only to the proxy for which the user has entered it", async () => {
  const ask = vi.fn(async (): Promise<ProxyUser | null> => USER);
  const answer = vi.fn();
  const office = { isProxy: true, host: "office.test", port: 8080 } as AuthInfo;
  await proxyLogin(ask)(office, answer);
  await proxyLogin(ask)(office, answer);
  expect(ask.mock.calls).toEqual([["office.test", false]]);

  ask.mockResolvedValue(null);
  await proxyLogin(ask)({ ...office, host: "hotel.test" }, answer);
  expect(ask).toHaveBeenLastCalledWith("hotel.test", false);
  expect(answer.mock.calls).toEqual([["trader", "secret"], ["trader", "secret"], []]);
});
