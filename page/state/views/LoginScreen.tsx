import { ArrowRight } from "lucide-react";
import type { TerminalApi } from "../../../src/page-api/terminal";
import { useT } from "../../texts";
import { Button } from "../../ui";
import { AuthStore } from "../auth-store";
import styles from "./LoginScreen.module.css";
import { useHostValue } from "./use-host-value";

const askVersion = (terminal: TerminalApi) => terminal.app?.getVersion();

export function LoginScreen() {
  const t = useT();
  const login = AuthStore((state) => state.login);
  const loading = AuthStore((state) => state.loading);
  const version = useHostValue(askVersion);
  return (
    <div className={styles.screen}>
      <section className={styles.card}>
        <img className={styles.wordmark} src="./logo-wordmark.png" alt="Kestrova" draggable={false} />
        <h1 className={styles.title}>{t("app.title")}</h1>
        <p className={styles.prompt}>{t("auth.loginPrompt")}</p>
        <Button variant="primary" size="large" fill busy={loading} onClick={() => void login()}>
          {loading ? (
            t("app.loading")
          ) : (
            <>
              {t("auth.loginButton")}
              <ArrowRight />
            </>
          )}
        </Button>
        <p className={styles.footer}>
          {typeof version === "string" && version && `v${version} · `}Trading-Cockpit für Profis
        </p>
      </section>
    </div>
  );
}
