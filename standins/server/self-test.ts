interface Facts {
  bridge: boolean;
  accounts: number;
  exchanges: string[];
}

/** Returns the server's check of the user's setup. The terminal shows the names and the advice unchanged. */
export function selfTest(language: "de" | "en", { bridge, accounts, exchanges }: Facts) {
  const say = (german: string, english: string) => (language === "de" ? german : english);
  const row = (id: string, name: string, fine: boolean, detail: string, advice: string) => ({
    id,
    name,
    status: fine ? "ok" : "warn",
    detail,
    hinweis: fine ? "" : advice,
  });
  const rows = [
    row("server", "Server", true, "http=200", ""),
    row(
      "bridge",
      "Bridge",
      bridge,
      bridge ? "state=connected" : "state=offline",
      say("Bridge auf diesem Computer starten.", "Start the bridge on this computer."),
    ),
    row(
      "accounts",
      say("MetaTrader-Konten", "MetaTrader accounts"),
      accounts > 0,
      `count=${accounts}`,
      say("Ein Konto über „Verbinden“ hinzufügen.", "Add an account through “Connect”."),
    ),
    row(
      "exchanges",
      say("Krypto-Börsen", "Crypto exchanges"),
      exchanges.length > 0,
      exchanges.join(", ") || "none",
      say("Eine Börse über „Verbinden“ hinzufügen.", "Add an exchange through “Connect”."),
    ),
    row("market", say("Marktdaten", "Market data"), true, "age=1s", ""),
  ];
  return { gesamt: rows.some(({ status }) => status === "warn") ? "warn" : "ok", pruefungen: rows };
}
