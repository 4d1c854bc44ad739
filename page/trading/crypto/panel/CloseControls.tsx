import { faultText } from "../../../state/number-fault";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { useT } from "../../../texts";
import {
  Button,
  formatProfit,
  NumberField,
  plainNumber,
  readTyped,
  Segmented,
  SteadyLine,
  typedText,
} from "../../../ui";
import { formatMoney } from "../../../ui/format";
import { CommandsStore, isInTheWay, runningAt } from "../../commands/running-commands";
import { Warning } from "../../Warning";
import { closePosition, closeTerms, useCloseTerms } from "../acts/close-position";
import { withoutDust } from "../decimal-text";
import { freeOf } from "../positions/free-coins";
import { priceOf } from "../positions/pair-prices";
import { accountOf } from "../sending/exchange-commands";
import { partRules } from "../typed-amount";
import styles from "./CryptoPanel.module.css";
import { type AskedClose, typedQuantity } from "./close-quantity";
import { changeCryptoForm, cryptoFormOf } from "./crypto-form";
import { baseCoinOf } from "./crypto-ticket";
import type { FormProps } from "./form-props";
import { type CryptoSource, type DeskNow, useTicket } from "./order-desk";

export interface CloseControlsProps extends Pick<FormProps, "onChange"> {
  source: CryptoSource;
  position: CryptoPosition;
  desk: DeskNow;
  /** The close that the user is being asked to confirm. Null if there is none. Only one question is open at a time. */
  asked: AskedClose | null;
  onAsk: (asked: AskedClose | null) => void;
}

/** Lets the user close the position or a part of it, after a question. */
export function CloseControls(props: CloseControlsProps) {
  const { source, position, asked, onAsk, onChange } = props;
  const t = useT();
  const { panelId, exchange, pair, form, ...prices } = useTicket(source);
  const { holdSide, cTime } = position;
  const available = freeOf(exchange, position);
  const place = { account: accountOf(exchange), symbol: pair, side: holdSide };
  const isSending = CommandsStore((state) => isInTheWay(runningAt(state, place), "close"));
  const key = `${exchange}-${pair}-${holdSide}`;
  // Include the opening time. Otherwise, a "yes" or a typed amount could be used for a later position of the same side.
  const own = `${key}-${cTime}`;
  if (asked?.position === own) {
    // Remove the typed amount when it is closed. Otherwise, the button that closes the whole position would only close
    // this part again.
    const onSent = () =>
      changeCryptoForm(panelId, { closeAmounts: { ...cryptoFormOf(panelId).closeAmounts, [own]: "" } });
    return <CloseQuestion {...props} quantity={asked.quantity} isSending={isSending} onSent={onSent} />;
  }

  const coin = baseCoinOf(source);
  const price = priceOf(prices);
  const { [own]: text = "" } = form.closeAmounts;
  const { [key]: unit = "coin" } = form.closeUnits;
  const rules = partRules(unit, available, price);
  const read = readTyped(text, rules);
  const typed = read.is === "number" ? typedQuantity(exchange, position, { text: read.text, unit, price }) : null;
  // If the typed amount can't be used, also disable the button below it, which would close the whole position.
  const isNoPart = read.is !== "empty" && typed === null;
  const all = closeTerms(position, { exchange });
  const ask = (quantity: string | null) => quantity !== null && onAsk({ position: own, quantity });
  const fieldTitle = t("cryptoTrade.closeAmountTitle", { coin, offen: available });
  const value = typed && price ? ` ≈ ${formatMoney(Number(typed) * price, 0)} USD` : "";
  return (
    <>
      <div className={styles.parts}>
        {[25, 50, 75].map((prozent) => {
          const part = closeTerms(position, { exchange, menge: String(withoutDust((available * prozent) / 100)) });
          return (
            <Button
              key={prozent}
              disabled={isSending || !part.ok}
              title={part.ok ? t("cryptoTrade.closePartTitle", { prozent }) : t(part.fault)}
              onClick={() => part.ok && ask(part.body.size)}
            >
              {prozent} %
            </Button>
          );
        })}
      </div>
      <div className={styles.own}>
        <NumberField
          hideLabel
          {...rules}
          label={fieldTitle}
          data-tooltip={fieldTitle}
          placeholder={unit === "usd" ? "USD" : coin}
          min={0}
          disabled={isSending}
          value={text}
          onChange={(next) => onChange({ closeAmounts: { ...form.closeAmounts, [own]: typedText(next) } })}
        />
        <Segmented
          label={t("cryptoTrade.closeUnitTitle", { coin })}
          value={unit}
          onChange={(next) => onChange({ closeUnits: { ...form.closeUnits, [key]: next } })}
          options={[
            { value: "coin", label: coin, hint: t("cryptoTrade.closeUnitTitle", { coin }) },
            { value: "usd", label: "USD", hint: t("cryptoTrade.closeUnitTitle", { coin }) },
          ]}
        />
        <Button
          disabled={isSending || typed === null}
          title={typed === null ? fieldTitle : `${typed} ${coin}${value}`}
          onClick={() => ask(typed)}
        >
          {t("cryptoTrade.closePart")}
        </Button>
      </div>
      <SteadyLine>
        {isNoPart && <Warning text={read.is === "fault" ? faultText(read.why) : t("cryptoTrade.err.tooSmall")} />}
      </SteadyLine>
      <Button
        variant="danger"
        disabled={isSending || !all.ok || isNoPart}
        busy={isSending}
        {...(!all.ok && { title: t(all.fault) })}
        {...(typed && { title: t("cryptoTrade.closeFeldTitle", { menge: typed, coin }) })}
        onClick={() => (typed ? ask(typed) : onAsk({ position: own }))}
      >
        {typed ? t("cryptoTrade.closeFeldBtn", { menge: typed, coin }) : t("cryptoTrade.closeBtn")}
      </Button>
    </>
  );
}

interface CloseQuestionProps extends Omit<CloseControlsProps, "asked" | "onChange"> {
  quantity: string | undefined;
  isSending: boolean;
  onSent: () => void;
}

function CloseQuestion({ source, position, desk, quantity, isSending, onAsk, onSent }: CloseQuestionProps) {
  const t = useT();
  const { exchange, pair: symbol, ...prices } = useTicket(source);
  const { holdSide, size, unrealizedPL, cTime = null } = position;
  const request = { exchange, symbol, holdSide, cTime, ...(quantity !== undefined && { menge: quantity }) };
  const terms = useCloseTerms(position, request);
  const price = priceOf(prices);
  const shown = plainNumber(terms.ok ? terms.closes : 0);
  const menge = `${shown} ${baseCoinOf(source)}`.trim();
  const about = price && [
    t("cryptoTrade.closeApprox", { usd: formatMoney(Number(shown) * price, 0) }),
    // `unrealizedPL` is for the whole position, so calculate the share of the part that is closed.
    typeof unrealizedPL === "number" &&
      size > 0 &&
      t("cryptoTrade.closeRealisiert", { gv: formatProfit((unrealizedPL * Number(shown)) / size) }),
  ];
  return (
    <>
      <p>
        {/* Screen readers read the question at once. The amounts after it change with the price, so they aren't read. */}
        <span role="alert">{t("cryptoTrade.closeAsk", { menge, seite: t(`trade.sltp.${holdSide}`), symbol })}</span>
        {about && ` (${about.filter(Boolean).join(" · ")})`}
      </p>
      <div className={styles.answers}>
        <Button
          variant="danger"
          disabled={isSending || !terms.ok}
          onClick={() => {
            onAsk(null);
            const place = "the order panel's list";
            closePosition(request, { place, panelId: source.panelId, gates: desk().gates, onSent });
          }}
        >
          {t("cryptoTrade.closeConfirm")}
        </Button>
        <Button onClick={() => onAsk(null)}>{t("common.cancel")}</Button>
      </div>
    </>
  );
}
