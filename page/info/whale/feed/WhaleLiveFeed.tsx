import type { ReactNode } from "react";
import { refusalOf } from "../../../../src/page-api/refusal";
import { useAnswer } from "../../../state/use-answer";
import { useT } from "../../../texts";
import { formatShortDateTime } from "../../../texts/times";
import { classes, formatUsdShort, LoadingState, Notice, Section } from "../../../ui";
import { fetchWhaleFeed, type WhaleCluster, type WhalePosition, type WhaleTrade } from "../whale-data";
import { formatUsdPrice } from "../whale-formats";
import { WalletAddressLink } from "./WalletAddressLink";
import styles from "./WhaleLiveFeed.module.css";

const POLL_MS = 30_000;

/** Shows what large traders have done in the last 24 hours. */
export function WhaleLiveFeed() {
  const t = useT();
  const { feed, failure } = useWhaleFeed();
  const warning = failure && <Notice tone="warning">{t(failure)}</Notice>;
  if (!feed) return warning ?? <LoadingState title={t("app.loading")} />;

  const { sammlung, ballungen, positionen, trades } = feed;
  const last =
    sammlung.letzterTrade && ` (${t("walLive.letzterTrade")}: ${formatShortDateTime(sammlung.letzterTrade)})`;
  const isEmpty = ballungen.length + positionen.length + trades.length === 0;
  return (
    <div className={styles.feed}>
      {warning}
      {!sammlung.laeuft && (
        <Notice tone="warning">
          {t("walLive.sammlungSteht")}
          {last}
        </Notice>
      )}
      <div className={classes(failure && styles.old)}>
        <Part title={t("walLive.ballungen")} entries={ballungen} most={5} show={Cluster} />
        <Part title={t("walLive.positionen")} entries={positionen} most={8} show={Position} />
        <Part title={t("walLive.grosseTrades")} entries={trades} most={10} show={Trade} />
      </div>
      {sammlung.laeuft && isEmpty && (
        <p className={styles.note}>{t("walLive.nochKeineWale", { anzahl: sammlung.tradesGesamt })}</p>
      )}
    </div>
  );
}

interface PartProps<T> {
  title: string;
  entries: readonly T[];
  most: number;
  show: (props: { entry: T }) => ReactNode;
}

function Part<T>({ title, entries, most, show: Entry }: PartProps<T>) {
  if (entries.length === 0) return null;
  return (
    <Section title={entries.length > most ? `${title} · ${most}/${entries.length}` : title}>
      <ul className={styles.entries}>
        {entries.slice(0, most).map((entry, at) => (
          <li key={at}>
            <Entry entry={entry} />
          </li>
        ))}
      </ul>
    </Section>
  );
}

function Cluster({ entry: { coin, seite, usd, anzahl, von, bis, adressen } }: { entry: WhaleCluster }) {
  const t = useT();
  const isBuy = seite === "kauf";
  const times = { von: formatShortDateTime(von), bis: formatShortDateTime(bis) };
  return (
    <>
      <span className={styles.line}>
        <span>
          {coin} · <Side isUp={isBuy}>{t(isBuy ? "walLive.kaeufe" : "walLive.verkaeufe")}</Side>
        </span>
        <b>{formatUsdShort(usd)}</b>
      </span>
      <span className={styles.note}>{t("walLive.ballungDetail", { anzahl, adressen, ...times })}</span>
    </>
  );
}

function Position({ entry }: { entry: WhalePosition }) {
  const t = useT();
  const { adresse, coin, richtung, hebel, wertUsd, einstieg, offenerGv, standVon } = entry;
  const isLong = richtung === "long";
  return (
    <>
      <span className={styles.line}>
        <WalletAddressLink address={adresse} />
        <span>
          {coin} <Side isUp={isLong}>{isLong ? "Long" : "Short"}</Side> {hebel !== null && `${hebel}x`}
        </span>
        <b>{formatUsdShort(wertUsd)}</b>
      </span>
      <span className={styles.note}>
        {einstieg !== null && `${t("walLive.einstieg")} ${formatUsdPrice(einstieg)} · `}
        {offenerGv !== null && (
          <>
            {t("walLive.offenerGv")}{" "}
            <Side isUp={offenerGv >= 0}>{(offenerGv >= 0 ? "+" : "") + formatUsdShort(offenerGv)}</Side> ·{" "}
          </>
        )}
        {formatShortDateTime(standVon)}
      </span>
    </>
  );
}

function Trade({ entry: { zeit, coin, seite, adresse, preis, usd } }: { entry: WhaleTrade }) {
  const t = useT();
  const isBuy = seite === "kauf";
  return (
    <>
      <span className={styles.line}>
        <span>
          {coin} <Side isUp={isBuy}>{t(isBuy ? "walLive.kauf" : "walLive.verkauf")}</Side>
        </span>
        <b>{formatUsdShort(usd)}</b>
      </span>
      <span className={styles.note}>
        {formatShortDateTime(zeit)} · <WalletAddressLink address={adresse} /> {t("walLive.preis")}{" "}
        {formatUsdPrice(preis)}
      </span>
    </>
  );
}

const Side = ({ isUp, children }: { isUp: boolean; children: ReactNode }) => (
  <span className={styles.side} data-tone={isUp ? "up" : "down"}>
    {children}
  </span>
);

/** `failure` is the text key of the error message if the last request failed. `feed` then keeps the last data. */
function useWhaleFeed() {
  const { value, fault } = useAnswer("", { everyMs: POLL_MS, ask: () => fetchWhaleFeed(), restsHidden: true });
  const text = refusalOf(fault)?.status === 401 ? "walLive.nichtAngemeldet" : "walLive.nichtErreichbar";
  return { feed: value, failure: fault === null ? null : text };
}
