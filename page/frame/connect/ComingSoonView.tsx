import { useT } from "../../texts";
import { Button, Marked } from "../../ui";
import styles from "./connect.module.css";
import type { PlannedProvider } from "./exchanges";
import { Footer, Tile } from "./parts";

export function ComingSoonView({ provider, onBack }: { provider: PlannedProvider; onBack(): void }) {
  const t = useT();
  return (
    <>
      <div className={styles.centred}>
        <Tile color={provider.color} initials={provider.initials} />
        <h3>{t("connectDialog.comingSoonTitle", { name: t(`connectDialog.${provider.i18nName}`) })}</h3>
        <p>{t("connectDialog.comingSoonBody")}</p>
      </div>
      <Footer>
        <Button onClick={onBack}>
          <Marked text={t("connectDialog.back")} />
        </Button>
      </Footer>
    </>
  );
}
