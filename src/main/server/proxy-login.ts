import { type App, type AuthInfo, app } from "electron";
import { askProxyUser, type ProxyUser } from "../desktop/proxy-box";

type Answer = (name: string, password: string) => void;

/** What the user entered last; never written down. */
let known: ProxyUser | null = null;
let question: Promise<void> | undefined;
/** The terminal asks for something every few seconds, and a user who said no must not hear of each. */
let isDeclined = false;

/**
 * Answers the proxy for one request, or for requests that come one after the other. Asked again, it knows that the
 * answer before was wrong.
 */
export function proxyLogin(given: ProxyUser | null = null, ask = askProxyUser) {
  return async ({ isProxy, host }: AuthInfo, answer: Answer): Promise<void> => {
    const giveUp = answer as () => void;
    if (!isProxy) return giveUp();
    if (!known || known === given) {
      question ??= isDeclined ? undefined : askOnce(() => ask(host, known !== null));
      await question;
    }
    given = known;
    if (given) answer(given.name, given.password);
    else giveUp();
  };
}

async function askOnce(ask: () => Promise<ProxyUser | null>): Promise<void> {
  known = await ask();
  isDeclined = known === null;
  question = undefined;
}

/** The same for what windows load. Without it the shell gives such requests up. */
export function answerProxies(shell: Pick<App, "on"> = app, ask = askProxyUser): void {
  shell.on("login", (event, _contents, { firstAuthAttempt, isRequestForNavigation }, authInfo, answer) => {
    if (!authInfo.isProxy) return;
    event.preventDefault();
    // Whoever opens the sign-in wants to get through.
    if (isRequestForNavigation) isDeclined = false;
    void proxyLogin(firstAuthAttempt ? null : known, ask)(authInfo, answer);
  });
}
