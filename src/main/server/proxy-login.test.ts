import { EventEmitter } from "node:events";
import type { App, AuthInfo } from "electron";
import { expect, test, vi } from "vitest";
import type { ProxyUser } from "../desktop/proxy-box";
import { answerProxies, proxyLogin } from "./proxy-login";

const PROXY = { isProxy: true, host: "proxy.test" } as AuthInfo;
const USER = { name: "trader", password: "secret" };

test("who declined isn't asked again before he opens a window, and one answer serves all", async () => {
  const ask = vi.fn(async (): Promise<ProxyUser | null> => null);
  const shell = new EventEmitter();
  answerProxies(shell as unknown as App, ask);
  const login = async (details: object, info = PROXY) => {
    const [prevented, answer] = [vi.fn(), vi.fn()];
    shell.emit("login", { preventDefault: prevented }, {}, { firstAuthAttempt: true, ...details }, info, answer);
    if (info.isProxy) await vi.waitFor(() => expect(answer).toHaveBeenCalledOnce());
    return { prevented, given: answer.mock.lastCall };
  };

  // A site's own question is none of the proxy's.
  expect((await login({}, { ...PROXY, isProxy: false })).prevented).not.toHaveBeenCalled();
  expect((await login({})).given).toEqual([]);
  const answer = vi.fn();
  await proxyLogin(null, ask)(PROXY, answer);
  expect(answer).toHaveBeenCalledExactlyOnceWith();
  expect(ask).toHaveBeenCalledOnce();

  ask.mockResolvedValue(USER);
  const answers = await Promise.all([login({ isRequestForNavigation: true }), login({}), login({})]);
  expect(answers.map(({ given }) => given)).toEqual(answers.map(() => ["trader", "secret"]));
  expect(ask).toHaveBeenCalledTimes(2);

  // Refused by the proxy: the same answer would go round for ever.
  await login({ firstAuthAttempt: false });
  expect(ask).toHaveBeenLastCalledWith("proxy.test", true);
});
