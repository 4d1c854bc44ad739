import { type App, type AuthInfo, app } from "electron";
import { steadyNow } from "../../page-api/steady-clock";
import { askProxyUser, type ProxyUser } from "../desktop/proxy-box";

type Answer = (name: string, password: string) => void;

interface Proxy {
  /** What its user entered last; never written down. */
  user: ProxyUser | null;
  question?: Promise<void>;
  /** The terminal asks for something every few seconds, and a user who said no must not hear of each. */
  isDeclined: boolean;
}

/** By their addresses: the office's password is not for the proxy of a hotel. */
const proxies = new Map<string, Proxy>();
let lastTurnedAway = Number.NEGATIVE_INFINITY;

/** Whether a proxy has let something through no more since then, because its user said no. */
export const hasProxyTurnedAway = (since: number): boolean => lastTurnedAway >= since;

/** For a user who wants to be asked after all. */
export function askAgain(): void {
  for (const proxy of proxies.values()) proxy.isDeclined = false;
}

/**
 * Answers the proxy for one request, or for requests that come one after the other. Asked again, it knows that the
 * answer before was wrong.
 */
export function proxyLogin(ask = askProxyUser) {
  let given: ProxyUser | null = null;
  return async (info: AuthInfo, answer: Answer): Promise<void> => {
    given = info.isProxy ? await userOf(info, given, ask) : null;
    reply(given, answer);
  };
}

/** The same for what windows load. Without it the shell gives such requests up. */
export function answerProxies(shell: Pick<App, "on"> = app, ask = askProxyUser): void {
  shell.on("login", async (event, _contents, { firstAuthAttempt, isRequestForNavigation }, info, answer) => {
    if (!info.isProxy) return;
    event.preventDefault();
    const proxy = proxyOf(info);
    // Whoever opens the sign-in wants to get through.
    if (isRequestForNavigation) proxy.isDeclined = false;
    reply(await userOf(info, firstAuthAttempt ? null : proxy.user, ask), answer);
  });
}

async function userOf(info: AuthInfo, refused: ProxyUser | null, ask: typeof askProxyUser): Promise<ProxyUser | null> {
  const proxy = proxyOf(info);
  if (!proxy.user || proxy.user === refused) {
    if (!proxy.isDeclined) proxy.question ??= askOnce(proxy, () => ask(info.host, proxy.user !== null));
    await proxy.question;
  }
  if (!proxy.user) lastTurnedAway = steadyNow();
  return proxy.user;
}

async function askOnce(proxy: Proxy, ask: () => Promise<ProxyUser | null>): Promise<void> {
  proxy.user = await ask();
  proxy.isDeclined = proxy.user === null;
  proxy.question = undefined;
}

function proxyOf({ host, port }: AuthInfo): Proxy {
  const address = `${host}:${port}`;
  const proxy = proxies.get(address) ?? { user: null, isDeclined: false };
  proxies.set(address, proxy);
  return proxy;
}

function reply(user: ProxyUser | null, answer: Answer): void {
  const giveUp = answer as () => void;
  if (user) answer(user.name, user.password);
  else giveUp();
}
