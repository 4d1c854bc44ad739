import { ArrowRight } from "lucide-react";
import { AuthStore } from "../state/server/auth-store";
import { useAppVersion } from "../state/use-host-value";
import { useT } from "../texts";
import { Button } from "../ui";
import styles from "./LoginScreen.module.css";

export function LoginScreen() {
  const t = useT();
  const login = AuthStore((state) => state.login);
  const loading = AuthStore((state) => state.loading);
  const isUnconfirmed = AuthStore((state) => state.isUnconfirmed);
  const version = useAppVersion();
  return (
    <div className={styles.screen}>
      <section className={styles.card}>
        <img className={styles.wordmark} src="./logo-wordmark.png" alt="Kestrova" draggable={false} />
        <h1 className={styles.title}>{t("app.title")}</h1>
        <p className={styles.prompt}>{t(isUnconfirmed ? "auth.serverSilent" : "auth.loginPrompt")}</p>
        <Button
          variant="primary"
          size="large"
          fill
          busy={loading}
          busyText={t("app.loading")}
          onClick={() => void login()}
        >
          {t("auth.loginButton")}
          <ArrowRight />
        </Button>
        <p className={styles.footer}>{version && `v${version} · `}Trading-Cockpit für Profis</p>
      </section>
    </div>
  );
}
