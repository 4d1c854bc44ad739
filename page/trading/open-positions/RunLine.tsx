import { X } from "lucide-react";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { useNow } from "../../state/use-now";
import { type Lookup, useT } from "../../texts";
import { Button, IconButton } from "../../ui";
import { formatCryptoPrice } from "../crypto/figures";
import { ConfirmedButton } from "../crypto/maker/ConfirmedButton";
import { leaveAtOnce } from "../crypto/maker/left-runs";
import {
  isUnknownEnd,
  type MakerRunOutcome,
  type MakerRunProgress,
  MakerRunStore,
  makerRunKey,
  stopMakerRun,
} from "../crypto/maker/maker-runs";
import { failureText } from "../crypto/maker/run-errors";
import styles from "./Section.module.css";

/** The maker run that closes the position, wherever it was started, and then what became of it. */
export function RunLine({ exchange, position }: { exchange: string; position: CryptoPosition }) {
  const t = useT();
  const key = makerRunKey(exchange, position.symbol, position.holdSide);
  const progress = MakerRunStore(({ fortschritt }) => fortschritt[key]);
  const outcome = MakerRunStore(({ ausgang }) => ausgang[key]);
  if (progress?.aktion === "close")
    return (
      <div className={styles.detail}>
        <Running progress={progress} />
        <ConfirmedButton
          label={t("makerLauf.sofortWaehrend")}
          hint={t("makerLauf.sofortWaehrendHint")}
          question={t("makerLauf.sofortWaehrendFrage", { menge: progress.restMenge })}
          onConfirm={() => leaveAtOnce(key)}
        />
        <Button size="small" onClick={() => stopMakerRun(key)}>
          {t("maker.abbrechen")}
        </Button>
      </div>
    );
  if (outcome?.aktion !== "close" || !isAbout(outcome, position)) return null;
  return (
    <div className={styles.detail}>
      <span>
        {outcomeText(t, outcome)} {outcome.orderOffen && !isUnknownEnd(outcome) && t("maker.stOrderOffen")}
      </span>
      <IconButton
        size="small"
        label={t("makerLauf.quittieren")}
        icon={<X />}
        onClick={() => MakerRunStore.getState().ausgangWeg(key)}
      />
    </div>
  );
}

/** An earlier position of the same side may be the one whose close has ended so. */
const isAbout = ({ cTime }: MakerRunOutcome, position: CryptoPosition): boolean =>
  cTime == null || String(cTime) === String(position.cTime);

function Running({ progress: { orderPreis, schritte: n, startMs } }: { progress: MakerRunProgress }) {
  const t = useT();
  const sek = Math.max(0, Math.round((useNow() - startMs) / 1000));
  return <span>{t("maker.stLaeuft", { preis: formatCryptoPrice(orderPreis), n, sek })}</span>;
}

function outcomeText(t: Lookup, { art, grund, schritte, gefuellt, rest, text }: MakerRunOutcome): string {
  if (art === "gefuellt") return t("maker.stGefuellt", { n: schritte });
  if (art === "teilgefuellt") return t("maker.stTeilgefuellt", { gefuellt, rest });
  return art === "fehler" && text ? failureText(t, text) : t(`maker.stEnde.${grund}`);
}
