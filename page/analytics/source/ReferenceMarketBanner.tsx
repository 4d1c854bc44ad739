/*
 * Shows a badge with the reason when a panel's feed stands in for the user's exchange, and nothing
 * otherwise.
 */
import { noAccountText, useAccountsKnown } from "../../state/accounts/accounts-known";
import { useT } from "../../texts";
import { Badge, Cut } from "../../ui";
import styles from "./OrderFlow.module.css";
import { ORDERFLOW_EXCHANGE_LABELS, type ReferenceReason, type ResolvedOrderflowSource } from "./orderflow-source";

const REASONS: Readonly<Record<ReferenceReason, string>> = {
  binanceFutures: "orderflow.referenceBinanceFutures",
  noFeed: "orderflow.referenceNoFeed",
  noBroker: "orderflow.referenceNoBroker",
};

/** Says if and why the order flow comes from another exchange than the user's own. Place it below a panel's header. */
export function ReferenceMarketBanner({ resolved }: { resolved: ResolvedOrderflowSource | null }) {
  // Both hooks must stay above the early return, because React needs the same hooks on every
  // render.
  const t = useT();
  const known = useAccountsKnown();
  if (!resolved?.reference) return null;
  const reason = REASONS[resolved.reference];
  // Only the "noBroker" text also depends on `known`. The others are used as they are, with the
  // name of the replacing exchange filled in.
  const text = resolved.reference === "noBroker" ? noAccountText(known, reason) : reason;
  return (
    <div className={styles.reference}>
      <Badge tone="warning">{t("orderflow.referenceBadge")}</Badge>
      <Cut>{t(text, { exchange: ORDERFLOW_EXCHANGE_LABELS[resolved.exchange] })}</Cut>
    </div>
  );
}
