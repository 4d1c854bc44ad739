import { RotateCw } from "lucide-react";
import { Fragment, type ReactNode, useState } from "react";
import { HOSTS } from "../../../src/page-api/hosts";
import { Missing } from "../../controls/Missing";
import type { JournalAnalysis, JournalScreenshot } from "../../state/server/journal-routes";
import { useToday } from "../../state/use-now";
import { useT } from "../../texts";
import { formatDateTime, formatTimeOfDay } from "../../texts/times";
import {
  Cut,
  ErrorState,
  formatMoney,
  formatProfit,
  IconButton,
  LoadingState,
  Notice,
  Panel,
  PanelBody,
  PanelToolbar,
  SearchField,
  Select,
} from "../../ui";
import { syncMtDealsToJournal } from "./deal-sync";
import { JournalPicture } from "./JournalPicture";
import { JournalTable } from "./JournalTable";
import styles from "./TagebuchPanel.module.css";
import { ALL_ACCOUNTS, JOURNAL_PERIODS, type Journal, useJournal } from "./use-journal";
import { useJournalAccounts } from "./use-journal-accounts";

const DEFAULT_DAYS = 90;

/** Shows the user's trades, with notes and with pictures of the charts. */
export function TagebuchPanel() {
  const t = useT();
  const [days, setDays] = useState<number>(DEFAULT_DAYS);
  const [account, setAccount] = useState(ALL_ACCOUNTS);
  const [search, setSearch] = useState("");
  const [picture, setPicture] = useState<JournalScreenshot | null>(null);
  const journal = useJournal(days, account);
  const { nameOf, options } = useJournalAccounts(journal.accounts);
  const { analysis, error, isLoading, reload } = journal;
  const loadNow = () => {
    reload();
    // Upload the latest deals now, because the automatic upload may be up to a minute away.
    void syncMtDealsToJournal().then(({ abgelegt }) => abgelegt > 0 && reload());
  };
  return (
    <Panel className={styles.panel}>
      <PanelToolbar label={t("tagebuch.titel")}>
        <Select
          label={t("tagebuch.zeitraum")}
          hideLabel
          value={days}
          onChange={setDays}
          options={JOURNAL_PERIODS.map((n) => ({ value: n, label: t("tagebuch.tage", { n }) }))}
        />
        <Select
          label={t("tagebuch.konto")}
          hideLabel
          className={styles.account}
          value={account}
          onChange={setAccount}
          options={[{ value: ALL_ACCOUNTS, label: t("tagebuch.alleKonten") }, ...options]}
        />
        <IconButton label={t("tagebuch.aktualisieren")} icon={<RotateCw />} onClick={loadNow} />
        <SearchField
          label={t("tagebuch.suche")}
          hideLabel
          className={styles.search}
          placeholder={t("tagebuch.suche")}
          value={search}
          onChange={setSearch}
        />
      </PanelToolbar>
      {analysis && error && <Notice tone="warning">{t(error)}</Notice>}
      {analysis && (
        <Summary
          analysis={analysis}
          isFiltered={search.trim() !== ""}
          isLoading={isLoading}
          missing={journal.missing}
        />
      )}
      <PanelBody className={styles.trades}>
        {analysis ? (
          <JournalTable
            journal={journal}
            positions={analysis.positionen}
            search={search}
            nameOf={nameOf}
            onPicture={setPicture}
          />
        ) : isLoading ? (
          <LoadingState title={t("tagebuch.laedt")} />
        ) : (
          <ErrorState title={t(error ?? "tagebuch.keineDaten")} onRetry={reload} retryLabel={t("common.tryAgain")} />
        )}
      </PanelBody>
      {analysis && analysis.positionen.length > 0 && (
        <footer className={styles.foot}>
          <Cut>{t("tagebuch.fuss", { domain: HOSTS.productDomain })}</Cut>
        </footer>
      )}
      {picture && <JournalPicture key={picture.id} picture={picture} onClose={() => setPicture(null)} />}
    </Panel>
  );
}

interface SummaryProps extends Pick<Journal, "isLoading" | "missing"> {
  analysis: JournalAnalysis;
  /** True if the table shows only the trades that the user searches for. */
  isFiltered: boolean;
}

/** Shows the journal's key figures, separately for each currency, because dollars and euros can't be added up. */
function Summary({ analysis, isFiltered, isLoading, missing }: SummaryProps) {
  const t = useT();
  const today = useToday();
  const { abgeschlossen, offen, kennzahlen, standIso, positionen } = analysis;
  // The chosen period may be longer than the journal covers, so show when the first trade in the table was closed.
  const first = positionen.reduce(
    (at, { geschlossenMs }) => Math.min(at, geschlossenMs ?? at),
    Number.POSITIVE_INFINITY,
  );
  return (
    <div className={styles.summary}>
      {/* The figures are those of all trades. Beside a filtered table, they would look like those of its rows. */}
      {!isFiltered && (
        <>
          <Figure name={t("tagebuch.abgeschlossen")}>{abgeschlossen}</Figure>
          <Figure name={t("tagebuch.offen")}>{offen}</Figure>
          {Number.isFinite(first) && <Figure name={t("tagebuch.seit")}>{formatDateTime(first)}</Figure>}
          {kennzahlen.map(({ waehrung, summe, trefferquote, profitFaktor, maxDrawdown }) => (
            <Fragment key={waehrung}>
              <Figure name={t("tagebuch.summe")} className={(summe ?? 0) >= 0 ? styles.gain : styles.loss}>
                {formatProfit(summe)} {waehrung}
              </Figure>
              <Figure name={t("tagebuch.trefferquote")}>
                {trefferquote === null ? "—" : `${Math.round(trefferquote)} %`}
              </Figure>
              <Figure name={t("tagebuch.profitFaktor")}>{profitFaktor ?? "—"}</Figure>
              <Figure name={t("tagebuch.maxDrawdown")}>{formatMoney(maxDrawdown)}</Figure>
            </Fragment>
          ))}
        </>
      )}
      <Missing names={missing} />
      <span className={styles.state}>
        {isLoading ? t("tagebuch.laedt") : t("tagebuch.stand", { zeit: formatTimeOfDay(standIso, today) })}
      </span>
    </div>
  );
}

interface FigureProps {
  name: string;
  children: ReactNode;
  className?: string | undefined;
}

const Figure = ({ name, children, className }: FigureProps) => (
  <span className={styles.figure}>
    {name} <b className={className}>{children}</b>
  </span>
);
