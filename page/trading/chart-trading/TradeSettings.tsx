import { useT } from "../../texts";
import { Checkbox, NumberField } from "../../ui";
import { MAKER_ENTRY_LIMITS, MakerEntryStore } from "../crypto/maker-store";
import { useChartHandelPrefs } from "./prefs-store";
import styles from "./TradeSettings.module.css";

export function TradeSettings({ exchangeName }: { exchangeName: string }) {
  const t = useT();
  const { aktivSchliessen, geduldSek, geduldSekSchliessen } = MakerEntryStore(({ e }) => e);
  const { leiste, fragen } = useChartHandelPrefs(({ e }) => e);
  const { setze: setMaker } = MakerEntryStore.getState();
  const { setze } = useChartHandelPrefs.getState();
  const seconds = { min: 0, max: MAKER_ENTRY_LIMITS.geduldSekMax, decimals: 0, layout: "inline" } as const;
  return (
    <div className={styles.settings}>
      <h3>{t("chartHandel.einstellungen")}</h3>
      <Checkbox
        label={t("chartHandel.guenstigSchliessen")}
        checked={aktivSchliessen}
        onChange={(next) => setMaker({ aktivSchliessen: next })}
      />
      <NumberField
        {...seconds}
        label={t("chartHandel.geduldOeffnen")}
        value={geduldSek}
        onChange={(typed) => typed.is === "number" && setMaker({ geduldSek: typed.value })}
      />
      <NumberField
        {...seconds}
        label={t("chartHandel.geduldSchliessen")}
        value={geduldSekSchliessen}
        onChange={(typed) => typed.is === "number" && setMaker({ geduldSekSchliessen: typed.value })}
      />
      <Checkbox label={t("chartHandel.fragen")} checked={fragen} onChange={(next) => setze({ fragen: next })} />
      <Checkbox label={t("chartHandel.leisteZeigen")} checked={leiste} onChange={(next) => setze({ leiste: next })} />
      <p className={styles.note}>{t("chartHandel.hinweis", { boerse: exchangeName })}</p>
    </div>
  );
}
