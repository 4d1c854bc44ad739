import type { CryptoPosition } from "../../state/server/crypto-types";
import { useT } from "../../texts";
import { Button } from "../../ui";
import { type CloseAsker, closePosition, useCloseTerms } from "../crypto/acts/close-position";
import { withoutDust } from "../crypto/decimal-text";
import { formatCryptoSize, formatLeverage } from "../crypto/figures";
import { useRuleOf } from "../crypto/pair/kept-rules";
import { usePairMeta } from "../crypto/panel/use-pair-data";
import { positionNow } from "../crypto/positions/free-coins";
import styles from "./Section.module.css";

/** How much of a position to close: half or all. */
export type Share = 0.5 | 1;

interface Props extends Omit<CloseAsker, "place"> {
  exchange: string;
  position: CryptoPosition;
  share: Share;
  onDone: () => void;
}

/**
 * Asks before closing a position. Shows the size that will really be closed, after rounding to the exchange's steps.
 */
export function CloseQuestion({ panelId, gates, exchange, position, share, onDone }: Props) {
  const t = useT();
  const { symbol, holdSide, leverage, cTime = null } = position;
  const { size, available } = positionNow(exchange, position);
  const { errorKey } = usePairMeta(exchange, symbol, "futures");
  const rule = useRuleOf(exchange, symbol, "futures");
  const part = withoutDust(available * share);
  const request = { exchange, symbol, holdSide, cTime, ...(share < 1 && { menge: String(part) }) };
  const terms = useCloseTerms(position, request);
  const isReading = !terms.ok && !rule && !errorKey;
  const fault = terms.ok || isReading ? null : rule ? terms.fault : `cryptoTrade.err.${errorKey}`;
  const menge = terms.ok ? terms.closes : part;
  return (
    <div ref={intoView} className={styles.detail} role="alertdialog" aria-label={t("positions.close")}>
      <span role="alert">
        {t(terms.ok && terms.isMaker ? "positions.kryptoBestaetigenMaker" : "positions.kryptoBestaetigen", {
          // The percentage of the whole position. It can be below 100, because other orders may reserve a part.
          anteil: Math.round((menge / size) * 100),
          menge: formatCryptoSize(menge),
          seite: holdSide.toUpperCase(),
          hebel: formatLeverage(leverage),
        })}
      </span>
      {fault && <span className={styles.fault}>{t(fault, { symbol })}</span>}
      <Button size="small" onClick={onDone}>
        {t("common.cancel")}
      </Button>
      <Button
        size="small"
        variant="danger"
        disabled={!terms.ok}
        busy={isReading}
        onClick={() => {
          onDone();
          closePosition(request, { place: "the position's row", panelId, gates });
        }}
      >
        {t("positions.kryptoAusfuehren")}
      </Button>
    </div>
  );
}

/** The question opens below the position's row. If that row is the last visible one, scroll down to the question. */
const intoView = (question: HTMLElement | null) => question?.scrollIntoView({ block: "nearest" });
