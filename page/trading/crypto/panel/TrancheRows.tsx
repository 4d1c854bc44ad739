import type { CryptoEntriesAnswer, CryptoPosition, Einstieg } from "../../../state/server/crypto-types";
import { useT } from "../../../texts";
import { formatShortDateTime } from "../../../texts/times";
import { formatMoney, formatPrice, formatProfit, formatSize } from "../../../ui";
import { plainNumber } from "../../../ui/decimal";
import { withoutDust } from "../decimal-text";
import { tranchePnl } from "../entries/tranche-figures";
import { pairDigits } from "../figures";
import { MakerEntryStore } from "../maker-store";
import { profitLoss } from "../order-rules";
import { priceOf } from "../positions/pair-prices";
import styles from "./CryptoPanel.module.css";
import { colourOf } from "./Figures";
import { type CryptoSource, useTicket } from "./order-desk";

interface TrancheRowsProps {
  source: CryptoSource;
  position: CryptoPosition;
  entries: CryptoEntriesAnswer;
}

/** Shows the entries of a position (the fills that opened or enlarged it), each with its current profit or loss. */
export function TrancheRows({ source, position, entries }: TrancheRowsProps) {
  const t = useT();
  const { holdSide } = position;
  const side = entries.seiten.find(({ seite }) => seite === holdSide);
  if (!side || (side.einstiege.length === 0 && !(side.unerklaert > 0))) return null;
  const seite = t(`trade.sltp.${holdSide}`);
  const menge = plainNumber(Number(side.unerklaert.toFixed(8)));
  return (
    <section className={styles.box}>
      <h3>
        {seite} · {t("tranchen.label")}
      </h3>
      {side.einstiege.map((entry) => (
        <Tranche key={entry.id} source={source} position={position} entry={entry} />
      ))}
      {side.unerklaert > 0 && (
        <p className={styles.note} data-tooltip={t("tranchen.lueckeHint")}>
          {t("tranchen.luecke", { seite, menge })}
          {!side.historieVollstaendig && ` ${t("tranchen.historieGekappt")}`}
        </p>
      )}
    </section>
  );
}

function Tranche({ source, position, entry }: Omit<TrancheRowsProps, "entries"> & { entry: Einstieg }) {
  const t = useT();
  const { rule, ...prices } = useTicket(source);
  const isMaker = MakerEntryStore(({ e }) => e.aktivSchliessen);
  const { holdSide: seite } = position;
  const { zeitMs, preis, menge, gebuehr: gebuehrEin } = entry;
  const kurs = priceOf(prices) ?? 0;
  const satz = isMaker ? rule?.makerFeeRate : rule?.takerFeeRate;
  const gross = profitLoss(kurs, preis, menge, seite);
  const net = tranchePnl({ seite, kurs, preis, menge, gebuehrEin, satz });
  const netTitle =
    net &&
    t("tranchen.nettoTitel", {
      brutto: formatProfit(net.brutto),
      ein: formatMoney(net.gebuehrEin),
      aus: formatMoney(net.gebuehrAus),
      netto: formatProfit(net.netto),
      satz: plainNumber(withoutDust(Number(((satz ?? 0) * 100).toFixed(4)))),
      geschaetzt: net.gebuehrEinGeschaetzt ? t("tranchen.geschaetzt") : "",
    });
  return (
    <div className={styles.line}>
      <span>
        {formatShortDateTime(zeitMs)} · {formatSize(menge, rule?.quantityPrecision ?? 4)} @{" "}
        {formatPrice(preis, pairDigits(rule, preis))}
      </span>
      <span>
        <b className={colourOf(gross)}>{formatProfit(gross)}</b>
        {net && (
          <span className={styles.note} data-tooltip={netTitle}>
            {" "}
            · {formatProfit(net.netto)} {t("tranchen.netto")}
          </span>
        )}
      </span>
    </div>
  );
}
