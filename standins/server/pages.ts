import { DEMO_EMAIL, DEMO_PASSWORD } from "./users";

/** The server's HTML pages: the sign-in, and the pages that open from links in the terminal. */

const STYLE = `
  :root { color-scheme: dark; font: 15px/1.5 system-ui, sans-serif; }
  * { box-sizing: border-box; }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; color: #d7dce5;
    background: radial-gradient(60rem 40rem at 50% -10%, #18233a 0%, #0b0e14 65%); }
  main { width: min(24rem, calc(100vw - 2rem)); padding: 2.25rem 2rem 2rem; border: 1px solid #222a3a;
    border-radius: 14px; background: #111621; box-shadow: 0 24px 60px #0008; }
  svg { display: block; margin-bottom: 1.25rem; }
  h1 { margin: 0 0 .25rem; font-size: 1.35rem; font-weight: 600; color: #fff; }
  p { margin: 0 0 1.5rem; color: #8b95a9; }
  label { display: block; margin-bottom: 1rem; font-size: .85rem; color: #a7b0c2; }
  input { display: block; width: 100%; margin-top: .35rem; padding: .65rem .75rem; font: inherit; color: #fff;
    border: 1px solid #2b3447; border-radius: 8px; background: #0b0e14; }
  input:focus-visible, button:focus-visible { outline: 2px solid #4c8dff; outline-offset: 1px; }
  button { width: 100%; margin-top: .5rem; padding: .7rem; font: inherit; font-weight: 600; color: #fff; border: 0;
    border-radius: 8px; background: #2f6fed; cursor: pointer; }
  button:hover { background: #3d7cf5; }
  [role="alert"] { margin-bottom: 1rem; padding: .6rem .75rem; border-radius: 8px; color: #ffb4b4; background: #3a1820; }
  a { display: block; margin-top: 1rem; color: #a7b0c2; text-align: center; }
  small { display: block; margin-top: 1.25rem; color: #6d778c; text-align: center; }`;

const MARK = `<svg width="40" height="40" viewBox="0 0 40 40" aria-hidden="true"><rect width="40" height="40" rx="10"
  fill="#2f6fed"/><path d="M12 11v18M12 22l14-11M17 18.5 27 29" fill="none" stroke="#fff" stroke-width="3.4"
  stroke-linecap="round" stroke-linejoin="round"/></svg>`;

const TEXTS = {
  de: {
    title: "Anmelden",
    intro: "Mit dem Kestrova-Konto fortfahren",
    email: "E-Mail",
    password: "Passwort",
    wrong: "E-Mail oder Passwort stimmt nicht.",
    hint: `Demo: Passwort „${DEMO_PASSWORD}“`,
    google: "Mit Google fortfahren",
    newPassword: "Neues Passwort",
    mailed: "Hier käme es per E-Mail.",
    done: "Angemeldet",
    doneMore: "Das Terminal ist gleich bereit.",
  },
  en: {
    title: "Sign in",
    intro: "Continue with your Kestrova account",
    email: "E-mail",
    password: "Password",
    wrong: "Wrong e-mail or password.",
    hint: `Demo: the password is “${DEMO_PASSWORD}”`,
    google: "Continue with Google",
    newPassword: "New password",
    mailed: "It would come by e-mail.",
    done: "Signed in",
    doneMore: "The terminal will be ready in a moment.",
  },
};

/** The path that redirects to Google's sign-in. */
export const GOOGLE_PATH = "/api/auth/signin/google";

export type Language = keyof typeof TEXTS;

export function signInPage(language: Language, failed: boolean): string {
  const texts = TEXTS[language];
  return page(
    language,
    texts.title,
    `<h1>${texts.title}</h1><p>${texts.intro}</p>
    ${failed ? `<div role="alert">${texts.wrong}</div>` : ""}
    <form method="post">
      <label>${texts.email}<input name="email" type="email" value="${DEMO_EMAIL}" autocomplete="username" required></label>
      <label>${texts.password}<input name="password" type="password" autocomplete="current-password" required autofocus></label>
      <button>${texts.title}</button>
    </form>
    <a href="${GOOGLE_PATH}">${texts.google}</a>
    <small>${texts.hint}</small>`,
  );
}

export function newPasswordPage(language: Language): string {
  const { newPassword, mailed, hint } = TEXTS[language];
  return page(language, newPassword, `<h1>${newPassword}</h1><p>${mailed}</p><small>${hint}</small>`);
}

export function signedInPage(language: Language): string {
  const { done, doneMore } = TEXTS[language];
  return page(language, done, `<h1>${done}</h1><p>${doneMore}</p>`);
}

const page = (language: Language, title: string, content: string) => `<!doctype html>
<html lang="${language}"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title} · Kestrova</title><style>${STYLE}</style></head><body><main>${MARK}${content}</main></body></html>`;
