import { FreshnessText, useReadsEnglish } from "../../controls/PriceFreshness";
import styles from "../../controls/PriceFreshness.module.css";
import { useAccountName } from "../../state/accounts/account-name";
import { useFreshnessClock } from "../../state/price-freshness/price-freshness-clock";
import { FRESHNESS_STATES, type FreshnessState } from "../../state/price-freshness/price-freshness-server";
import { freshnessTexts } from "../../state/price-freshness/price-freshness-texts";
import { idOfBridgeData } from "../../state/server/bridge-routes";
import { classes, Popover } from "../../ui";
import bar from "./StatusBar.module.css";
import { summarizeFreshness } from "./status-bar-rules";

const TEXTS = {
  german: {
    line: "Kurse",
    hint: "Kursprüfung, getrennt vom Verbindungsstatus",
    proof: "Eine Verbindung allein beweist noch keine laufenden Kurse.",
    nameless: "Unbekannte Verbindung",
  },
  english: {
    line: "Prices",
    hint: "Price checks, separate from connection status",
    proof: "A connection alone does not prove that prices are updating.",
    nameless: "Unknown connection",
  },
};

/** Shows whether the prices of all MetaTrader accounts are up to date. A click shows the state of each account. */
export function PriceFreshnessSummary() {
  const summary = summarizeFreshness(useFreshnessClock());
  const english = useReadsEnglish();
  const nameOf = useAccountName();
  if (!summary) return null;
  const { zustand, grund, accounts } = summary;
  const texts = english ? TEXTS.english : TEXTS.german;
  const lineOf = (state: FreshnessState, reason = "") => {
    const { kurz } = freshnessTexts({ zustand: state, alterS: null, grund: reason, standS: null }, english);
    return `${texts.line}: ${kurz} (${accounts.length})`;
  };
  const line = lineOf(zustand, grund);
  const widest = FRESHNESS_STATES.map((state) => lineOf(state)).reduce((a, b) => (b.length > a.length ? b : a));
  return (
    <Popover
      label={texts.hint}
      side="top"
      trigger={
        <button
          type="button"
          className={classes(styles.summary, styles[zustand])}
          aria-label={line}
          data-tooltip={texts.hint}
        >
          <span className={bar.steady} data-widest={widest}>
            {line}
          </span>
        </button>
      }
    >
      <div className={styles.panel}>
        <p>{texts.proof}</p>
        {accounts.map(({ entry, freshness }, index) => (
          <div key={index} className={styles.account}>
            <div className={styles.name}>
              {nameOf({ id: idOfBridgeData(entry) || texts.nameless, broker: entry.broker, label: entry.accountLabel })}
            </div>
            <FreshnessText anzeige={freshness} englisch={english} />
            <p className={styles.detail}>{freshnessTexts(freshness, english).detail}</p>
          </div>
        ))}
      </div>
    </Popover>
  );
}
