/**
 * The texts of the main process's own dialogs. These dialogs must also work before the page has loaded, or when it
 * hangs.
 */
const GERMAN = {
  google: {
    title: "Anmelden",
    message: "Google lässt die Anmeldung in diesem Fenster oft nicht zu",
    detail:
      "Sicher geht es mit deiner E-Mail-Adresse und deinem Passwort. Wenn du noch kein Passwort hast, lege jetzt eines fest.",
    byEmail: "Mit E-Mail anmelden",
    newPassword: "Passwort festlegen",
    tryIt: "Trotzdem mit Google versuchen",
  },
  hanging: {
    title: "Kestrova Terminal",
    message: "Das Fenster reagiert nicht mehr",
    detail:
      "Wenn du es neu lädst, bleiben deine Positionen und Orders bestehen. Solange es hängt, meldet sich kein Preisalarm.",
    reload: "Neu laden",
    wait: "Warten",
  },
  proxy: {
    message: "Der Proxy {host} verlangt eine Anmeldung. Ohne sie erreicht das Terminal weder Server noch Börsen.",
    refused: "Benutzername oder Passwort stimmt nicht.",
    user: "Benutzername",
    password: "Passwort",
    cancel: "Abbrechen",
    submit: "Anmelden",
  },
};

const TEXTS: Record<string, typeof GERMAN> = {
  de: GERMAN,
  en: {
    google: {
      title: "Sign in",
      message: "Google often refuses to sign you in here",
      detail: "Your e-mail address and password always work. If you have no password yet, set one now.",
      byEmail: "Sign in by e-mail",
      newPassword: "Set a password",
      tryIt: "Try Google anyway",
    },
    hanging: {
      title: "Kestrova Terminal",
      message: "The window no longer responds",
      detail:
        "If you reload it, your positions and orders stay as they are. While it hangs, no price alert will reach you.",
      reload: "Reload",
      wait: "Wait",
    },
    proxy: {
      message: "The proxy {host} wants you to sign in. Without that the terminal reaches neither server nor exchanges.",
      refused: "Wrong user name or password.",
      user: "User name",
      password: "Password",
      cancel: "Cancel",
      submit: "Sign in",
    },
  },
  fr: {
    google: {
      title: "S’identifier",
      message: "Google refuse souvent l’identification dans cette fenêtre",
      detail:
        "Avec ton adresse e-mail et ton mot de passe, cela marche toujours. Si tu n’as pas encore de mot de passe, choisis-en un maintenant.",
      byEmail: "S’identifier par e-mail",
      newPassword: "Choisir un mot de passe",
      tryIt: "Essayer quand même avec Google",
    },
    hanging: {
      title: "Kestrova Terminal",
      message: "La fenêtre ne répond plus",
      detail:
        "Si tu la recharges, tes positions et tes ordres restent en place. Tant qu’elle est bloquée, aucune alerte de prix ne te parvient.",
      reload: "Recharger",
      wait: "Attendre",
    },
    proxy: {
      message:
        "Le proxy {host} demande une identification. Sans elle, le terminal n’atteint ni le serveur ni les exchanges.",
      refused: "Nom d’utilisateur ou mot de passe incorrect.",
      user: "Nom d’utilisateur",
      password: "Mot de passe",
      cancel: "Annuler",
      submit: "S’identifier",
    },
  },
  it: {
    google: {
      title: "Accedi",
      message: "Google spesso non consente l’accesso da questa finestra",
      detail:
        "Con il tuo indirizzo e-mail e la tua password funziona sempre. Se non hai ancora una password, impostane una adesso.",
      byEmail: "Accedi con l’e-mail",
      newPassword: "Imposta una password",
      tryIt: "Prova comunque con Google",
    },
    hanging: {
      title: "Kestrova Terminal",
      message: "La finestra non risponde più",
      detail:
        "Se la ricarichi, le tue posizioni e i tuoi ordini restano invariati. Finché è bloccata, non ricevi nessun avviso di prezzo.",
      reload: "Ricarica",
      wait: "Attendi",
    },
    proxy: {
      message: "Il proxy {host} richiede l’accesso. Senza, il terminale non raggiunge né il server né gli exchange.",
      refused: "Nome utente o password errati.",
      user: "Nome utente",
      password: "Password",
      cancel: "Annulla",
      submit: "Accedi",
    },
  },
  es: {
    google: {
      title: "Iniciar sesión",
      message: "Google a menudo no permite iniciar sesión en esta ventana",
      detail:
        "Con tu correo electrónico y tu contraseña siempre funciona. Si aún no tienes contraseña, crea una ahora.",
      byEmail: "Entrar con el correo",
      newPassword: "Crear una contraseña",
      tryIt: "Probar con Google de todos modos",
    },
    hanging: {
      title: "Kestrova Terminal",
      message: "La ventana ya no responde",
      detail:
        "Si la recargas, tus posiciones y órdenes se mantienen. Mientras esté bloqueada, no te llegará ninguna alerta de precio.",
      reload: "Recargar",
      wait: "Esperar",
    },
    proxy: {
      message:
        "El proxy {host} pide que te identifiques. Sin ello, el terminal no llega ni al servidor ni a los exchanges.",
      refused: "Usuario o contraseña incorrectos.",
      user: "Usuario",
      password: "Contraseña",
      cancel: "Cancelar",
      submit: "Entrar",
    },
  },
};

/** The system's language, until the page sends the language that the user has chosen. */
let language = Intl.DateTimeFormat().resolvedOptions().locale.slice(0, 2);

export function setLanguage(code: unknown): void {
  if (typeof code === "string") language = code;
}

export const hostLanguage = () => (language in TEXTS ? language : "de");
export const hostTexts = () => TEXTS[language] ?? GERMAN;
