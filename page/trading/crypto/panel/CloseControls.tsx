import { faultText } from "../../../state/number-fault";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { useT } from "../../../texts";
import { Button, formatProfit, Notice, NumberField, readTyped, Segmented, typedText } from "../../../ui";
import { formatPositionNumber } from "../../../ui/format";
import { CommandsStore, isInTheWay, runningAt } from "../../commands/running-commands";
import { priceOf } from "../positions/pair-prices";
import { accountOf } from "../sending/exchange-commands";
import { partRules } from "../typed-amount";
import styles from "./CryptoPanel.module.css";
import { closeExchangePosition } from "./close-position";
import { type AskedClose, shareOf, typedQuantity } from "./close-quantity";
import { baseCoinOf } from "./crypto-ticket";
import type { FormProps } from "./form-props";
import { type CryptoSource, type DeskNow, useTicket } from "./order-desk";

export interface CloseControlsProps extends Pick<FormProps, "onChange"> {
  source: CryptoSource;
  position: CryptoPosition;
  desk: DeskNow;
  /** One question at a time for the whole panel. */
  asked: AskedClose | null;
  onAsk: (asked: AskedClose | null) => void;
}

/** Turns a share or a typed amount into a quantity, and asks once before it is closed. */
export function CloseControls(props: CloseControlsProps) {
  const { source, position, asked, onAsk, onChange } = props;
  const t = useT();
  const { exchange, pair, form, rule, ...prices } = useTicket(source);
  const { holdSide, available, cTime } = position;
  const place = { account: accountOf(exchange), symbol: pair, side: holdSide };
  const isSending = CommandsStore((state) => isInTheWay(runningAt(state, place), "close"));
  const key = `${pair}-${holdSide}`;
  // What was asked about one position must not close the next one of the same side.
  const asksAbout = `${key}-${cTime}`;
  if (asked?.position === asksAbout)
    return <CloseQuestion {...props} quantity={asked.quantity} isSending={isSending} />;

  const coin = baseCoinOf(source);
  const price = priceOf(prices);
  const { [key]: text = "" } = form.closeAmounts;
  const { [key]: unit = "coin" } = form.closeUnits;
  const rules = partRules(unit, available, price);
  const read = readTyped(text, rules);
  const typed = read.is === "number" ? typedQuantity({ text: read.text, unit, price }, position, rule) : null;
  // What was meant to be a part must not close everything.
  const isNoPart = read.is !== "empty" && typed === null;
  const all = shareOf(position, 100, rule);
  const isOff = isSending || !(available > 0);
  const ask = (quantity: string | null) => quantity !== null && onAsk({ position: asksAbout, quantity });
  const fieldTitle = t("cryptoTrade.closeAmountTitle", { coin, offen: available });
  const whyNone = t(`cryptoTrade.err.${rule ? "tooSmall" : "closeRuleUnavailable"}`);
  const value = typed && price ? ` ≈ ${formatPositionNumber(Number(typed) * price, 0)} USD` : "";
  return (
    <>
      <div className={styles.parts}>
        {[25, 50, 75].map((prozent) => {
          const part = shareOf(position, prozent, rule);
          return (
            <Button
              key={prozent}
              disabled={isOff || part === null}
              title={part === null && available > 0 ? whyNone : t("cryptoTrade.closePartTitle", { prozent })}
              onClick={() => ask(part)}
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
          value={text}
          onChange={(next) => onChange({ closeAmounts: { ...form.closeAmounts, [key]: typedText(next) } })}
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
      {isNoPart && (
        <Notice tone="warning">{read.is === "fault" ? faultText(read.why) : t("cryptoTrade.err.tooSmall")}</Notice>
      )}
      <Button
        variant="danger"
        disabled={isOff || all === null || isNoPart}
        busy={isSending}
        {...(all === null && available > 0 && { title: whyNone })}
        {...(typed && { title: t("cryptoTrade.closeFeldTitle", { menge: typed, coin }) })}
        onClick={() => (typed ? ask(typed) : onAsk({ position: asksAbout }))}
      >
        {typed ? t("cryptoTrade.closeFeldBtn", { menge: typed, coin }) : t("cryptoTrade.closeBtn")}
      </Button>
    </>
  );
}

interface CloseQuestionProps extends Omit<CloseControlsProps, "asked" | "onChange"> {
  quantity: string | undefined;
  isSending: boolean;
}

function CloseQuestion({ source, position, desk, quantity, isSending, onAsk }: CloseQuestionProps) {
  const t = useT();
  const { exchange, pair: symbol, rule, ...prices } = useTicket(source);
  const { holdSide, size, unrealizedPL } = position;
  const price = priceOf(prices);
  const shown = quantity ?? shareOf(position, 100, rule) ?? "0";
  const menge = `${shown} ${baseCoinOf(source)}`.trim();
  const about = price && [
    t("cryptoTrade.closeApprox", { usd: formatPositionNumber(Number(shown) * price, 0) }),
    // Of the whole position, also while a part of it is held by other orders.
    typeof unrealizedPL === "number" &&
      size > 0 &&
      t("cryptoTrade.closeRealisiert", { gv: formatProfit((unrealizedPL * Number(shown)) / size) }),
  ];
  return (
    <>
      <p>
        {t("cryptoTrade.closeAsk", { menge, seite: t(`trade.sltp.${holdSide}`), symbol })}
        {about && ` (${about.filter(Boolean).join(" · ")})`}
      </p>
      <div className={styles.answers}>
        <Button
          variant="danger"
          disabled={isSending}
          onClick={({ detail }) => {
            // The second click of the one that asked.
            if (detail > 1) return;
            onAsk(null);
            closeExchangePosition(desk, { exchange, position, quantity });
          }}
        >
          {t("cryptoTrade.closeConfirm")}
        </Button>
        <Button onClick={() => onAsk(null)}>{t("common.cancel")}</Button>
      </div>
    </>
  );
}
