import { type App, type AuthInfo, app } from "electron";
import { steadyNow } from "../../page-api/steady-clock";
import { askProxyUser, type ProxyUser } from "../desktop/proxy-box";

type Answer = (name: string, password: string) => void;

interface Proxy {
  /** The user name and password that the user entered last. They are never written to the disk. */
  user: ProxyUser | null;
  question?: Promise<void>;
  /**
   * True if the user declined to sign in to the proxy. The terminal sends requests every few seconds, and must not show
   * the sign-in window again for each request.
   */
  isDeclined: boolean;
}

/** The proxies by address. The password for one proxy, such as the office's, must never be sent to another proxy. */
const proxies = new Map<string, Proxy>();
let lastTurnedAway = Number.NEGATIVE_INFINITY;

/**
 * Returns true if a proxy has blocked a request after the time `since`, because the user didn't sign in to the proxy.
 */
export const hasProxyTurnedAway = (since: number): boolean => lastTurnedAway >= since;

/** Makes the next request ask the user to sign in to the proxy, even if the user has declined before. */
export function askAgain(): void {
  for (const proxy of proxies.values()) proxy.isDeclined = false;
}

/**
 * Returns a handler for the `login` event of a request or of electron-updater. The handler signs in to the proxy with
 * the known user name and password. If the event comes again, the proxy has refused them, so the handler asks the user.
 */
export function proxyLogin(ask = askProxyUser) {
  let given: ProxyUser | null = null;
  return async (info: AuthInfo, answer: Answer): Promise<void> => {
    given = info.isProxy ? await userOf(info, given, ask) : null;
    reply(given, answer);
  };
}

/**
 * Signs in to the proxy for everything that the windows load. Without this listener, Electron cancels these requests.
 */
export function answerProxies(shell: Pick<App, "on"> = app, ask = askProxyUser): void {
  shell.on("login", async (event, _contents, { firstAuthAttempt, isRequestForNavigation }, info, answer) => {
    if (!info.isProxy) return;
    event.preventDefault();
    const proxy = proxyOf(info);
    // A user who opens a page wants a connection now. So ask for the user name and password, even if the user declined
    // to enter them before.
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
