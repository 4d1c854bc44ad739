import { useMemo, useState } from "react";
import { NoAccount } from "../../controls/NoAccount";
import { useAccountName } from "../../state/accounts/account-name";
import { useConnections } from "../../state/accounts/broker-store";
import { exchangeOfConnection } from "../../state/accounts/symbols/crypto-catalogue";
import { useNow } from "../../state/use-now";
import { clockStampOf, wallNow } from "../../state/when";
import { type Lookup, useT } from "../../texts";
import { cryptoOrdersErrorReason } from "../../trading/chart-lines/spot/spot-orders";
import { exchangeAccounts } from "../../trading/crypto/exchange-accounts";
import { openOrders, planOrders, useKnown } from "../../trading/crypto/pair/pair-facts";
import { type Column, FittingTable, formatSize, Select } from "../../ui";
import { CancelOrder } from "./CancelOrder";
import {
  CRYPTO_MARKETS,
  type OpenExchangeOrder,
  type OpenOrdersFault,
  type OrdersMarket,
  validateCryptoOpenOrders,
  waitingPlans,
} from "./crypto-open-orders";
import { CRYPTO_ORDERS_STALE_MS, dataFreshness } from "./data-freshness";
import styles from "./PendingOrders.module.css";
import { formatOrderPrice, formatPendingTime, secondsOf } from "./pending-formats";
import { useOffline } from "./use-offline";

export function CryptoOrders({ panelId }: { panelId: string }) {
  const t = useT();
  const nameOf = useAccountName();
  const options = exchangeAccounts(useConnections(), {}).shown.flatMap((connection) => {
    const value = exchangeOfConnection(connection.id);
    return value ? { value, label: nameOf(connection) } : [];
  });
  const [exchange, choose] = useExchangeChoice(options.map(({ value }) => value));
  return (
    <section className={styles.source} aria-label={t("pending.cryptoTitle")}>
      <header className={styles.heading}>
        <h3>{t("pending.cryptoTitle")}</h3>
        {options.length > 0 && (
          <Select
            hideLabel
            label={t("pending.cryptoSelect")}
            value={exchange ?? ""}
            onChange={(chosen) => choose(chosen || null)}
            options={
              options.length === 1 && exchange ? options : [{ value: "", label: t("pending.cryptoChoose") }, ...options]
            }
          />
        )}
      </header>
      {options.length === 0 && (
        <p className={styles.note}>
          <NoAccount inline text="pending.cryptoNone" />
        </p>
      )}
      {options.length > 0 &&
        CRYPTO_MARKETS.map((market) => (
          <section key={`${exchange} ${market}`} className={styles.account} aria-label={t(`pending.${market}`)}>
            <h4>{t(`pending.${market}`)}</h4>
            {exchange ? (
              <MarketOrders panelId={panelId} exchange={exchange} market={market} />
            ) : (
              <p className={styles.note}>{t("pending.notFetched")}</p>
            )}
          </section>
        ))}
    </section>
  );
}

/**
 * Returns the chosen exchange and a function to change it. If there is only one exchange, it is chosen automatically.
 * But if the chosen exchange disappears, the user must choose again, because an automatic change could go unnoticed.
 */
function useExchangeChoice(exchanges: readonly string[]): [string | null, (exchange: string | null) => void] {
  const [choice, setChoice] = useState<{ exchange: string | null; byItself: boolean }>({
    exchange: null,
    byItself: true,
  });
  const [only] = exchanges;
  if (choice.exchange !== null && !exchanges.includes(choice.exchange)) setChoice({ exchange: null, byItself: false });
  else if (choice.exchange === null && choice.byItself && only && exchanges.length === 1)
    setChoice({ ...choice, exchange: only });
  return [choice.exchange, (exchange) => setChoice({ exchange, byItself: true })];
}

interface MarketOrdersProps {
  panelId: string;
  exchange: string;
  market: OrdersMarket;
}

function MarketOrders({ panelId, exchange, market }: MarketOrdersProps) {
  const t = useT();
  const columns = useMemo(() => columnsOf(t, panelId), [t, panelId]);
  const { value, askedAt, fault } = useKnown(openOrders, { exchange, market });
  const check = useMemo(
    () => (askedAt === null ? null : validateCryptoOpenOrders(value, exchange, market)),
    [value, askedAt, exchange, market],
  );
  const plans = useKnown(planOrders, market === "futures" ? { exchange, market } : null);
  const isReading = market === "futures" && plans.value === null && plans.fault === null;
  const offline = useOffline();
  useNow();

  const standAt = clockStampOf(askedAt ?? 0);
  const whyOld = () => {
    if (offline) return t("pending.cryptoOffline");
    const grund = fault === null ? (check?.ok === false ? check.grund : null) : cryptoOrdersErrorReason(fault);
    if (grund) return t("pending.fetchError", { reason: faultText(t, grund) });
    const freshness = dataFreshness(standAt, wallNow(), offline, CRYPTO_ORDERS_STALE_MS);
    if (freshness.status === "ungueltige_zeit") return t("pending.cryptoBadTime");
    return freshness.status === "veraltet" ? t("pending.cryptoStale", { sec: secondsOf(freshness.alterMs) }) : null;
  };
  if ((!check && fault === null) || isReading) return <p className={styles.note}>{t("pending.loading")}</p>;
  const old = whyOld();
  // Show the orders of an old answer, too, because the user can still cancel them by their ids.
  const rows = [...(check?.ok ? check.orders : []), ...waitingPlans(plans.value ?? [], exchange)];
  return (
    <>
      {old && <p className={styles.unknown}>{old}</p>}
      {plans.fault !== null && (
        <p className={styles.unknown}>
          {t("pending.plansError", { reason: faultText(t, cryptoOrdersErrorReason(plans.fault)) })}
        </p>
      )}
      {rows.length > 0 && (
        <div className={old ? styles.old : undefined}>
          <FittingTable
            isInFlow
            label={t(`pending.${market}`)}
            columns={columns}
            hiddenFirst={HIDDEN_FIRST}
            rows={rows}
            rowKey={({ orderId, isPlan }) => `${isPlan} ${orderId}`}
          />
        </div>
      )}
      {rows.length === 0 && !old && <p className={styles.note}>{t("pending.listEmpty")}</p>}
      {askedAt !== null && (
        <p className={styles.note}>
          {t("pending.listLimit")} · {t("pending.priceNote")} ·{" "}
          {t("pending.standAt", { time: formatPendingTime(standAt) })}
        </p>
      )}
    </>
  );
}

function faultText(t: Lookup, fault: OpenOrdersFault): string {
  if (fault === "markt_unpassend") return t("pending.reasonMarket");
  return t(fault === "duplikat" ? "pending.reasonDuplicate" : `cryptoLevelLines.abrufGrund.${fault}`);
}

/** The columns that a narrow panel leaves out, in this order. */
const HIDDEN_FIRST = ["time", "status", "type"];

const STATUS_KEYS: ReadonlyMap<string, string> = new Map([
  ["live", "statusLive"],
  ["new", "statusNew"],
  ["partially_filled", "statusPartiallyFilled"],
]);

function columnsOf(t: Lookup, panelId: string): Column<OpenExchangeOrder>[] {
  const column = (
    id: string,
    width: number,
    cell: (order: OpenExchangeOrder) => string,
  ): Column<OpenExchangeOrder> => ({ id, header: t(`pending.${id}`), width, cell });
  const statusOf = ({ status }: OpenExchangeOrder) => {
    const key = STATUS_KEYS.get(status);
    return key ? t(`pending.${key}`) : status;
  };
  const price = column("price", 78, ({ symbol, price }) => formatOrderPrice(symbol, null, price));
  return [
    column("symbol", 76, ({ symbol }) => symbol),
    column("side", 100, (order) => sideText(t, order)),
    column("type", 56, ({ orderType }) => orderType),
    { ...column("size", 92, ({ size }) => formatSize(size)), align: "right" },
    { ...price, header: `${t("pending.price")}*`, align: "right" },
    column("status", 84, statusOf),
    column("time", 112, ({ createdAt }) => formatPendingTime(createdAt)),
    {
      id: "cancel",
      header: "",
      width: 36,
      fixed: true,
      align: "right",
      cell: (order) => <CancelOrder panelId={panelId} order={order} />,
    },
  ];
}

const sideText = (t: Lookup, { side, tradeSide, reduceOnly }: OpenExchangeOrder): string =>
  t(side === "buy" ? "pending.sideBuy" : "pending.sideSell") +
  (tradeSide ? `/${tradeSide}` : "") +
  (reduceOnly ? ` · ${t("pending.reduceOnly")}` : "");
