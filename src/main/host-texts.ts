/** What the host says in boxes of its own. They must also come up before there is a page, and when it hangs. */
const GERMAN = {
  noGoogle: {
    title: "Anmelden",
    message: "Mit Google geht es in diesem Fenster nicht",
    detail:
      "Google lässt die Anmeldung nur in einem Browser zu. Melde dich hier mit deiner E-Mail-Adresse und deinem Passwort an. Wenn du noch kein Passwort hast, lege jetzt eines fest.",
    byEmail: "Mit E-Mail anmelden",
    newPassword: "Passwort festlegen",
  },
};

const TEXTS: Record<string, typeof GERMAN> = {
  de: GERMAN,
  en: {
    noGoogle: {
      title: "Sign in",
      message: "Google doesn’t work in this window",
      detail:
        "Google only lets you sign in from a browser. Sign in here with your e-mail address and password. If you have no password yet, set one now.",
      byEmail: "Sign in by e-mail",
      newPassword: "Set a password",
    },
  },
  fr: {
    noGoogle: {
      title: "S’identifier",
      message: "Google ne fonctionne pas dans cette fenêtre",
      detail:
        "Google n’autorise la connexion que depuis un navigateur. Identifie-toi ici avec ton adresse e-mail et ton mot de passe. Si tu n’as pas encore de mot de passe, choisis-en un maintenant.",
      byEmail: "S’identifier par e-mail",
      newPassword: "Choisir un mot de passe",
    },
  },
  it: {
    noGoogle: {
      title: "Accedi",
      message: "Google non funziona in questa finestra",
      detail:
        "Google consente l’accesso solo da un browser. Accedi qui con il tuo indirizzo e-mail e la tua password. Se non hai ancora una password, impostane una adesso.",
      byEmail: "Accedi con l’e-mail",
      newPassword: "Imposta una password",
    },
  },
  es: {
    noGoogle: {
      title: "Iniciar sesión",
      message: "Google no funciona en esta ventana",
      detail:
        "Google solo permite iniciar sesión desde un navegador. Inicia sesión aquí con tu correo electrónico y tu contraseña. Si aún no tienes contraseña, crea una ahora.",
      byEmail: "Entrar con el correo",
      newPassword: "Crear una contraseña",
    },
  },
};

/** The system's, until the page tells the user's own. */
let language = Intl.DateTimeFormat().resolvedOptions().locale.slice(0, 2);

export function setLanguage(code: unknown): void {
  if (typeof code === "string") language = code;
}

export const hostTexts = () => TEXTS[language] ?? GERMAN;
