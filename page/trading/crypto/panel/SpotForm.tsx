import { Missing } from "../../../controls/Missing";
import { sumOf } from "../../../state/partial-list";
import { useT } from "../../../texts";
import { formatMoney, formatSize, Segmented } from "../../../ui";
import ticket from "../../Ticket.module.css";
import { floorToDecimals } from "../decimal-text";
import { AmountFields } from "./AmountFields";
import { availableOf, baseCoinOf } from "./crypto-ticket";
import { Figures } from "./Figures";
import type { FormProps } from "./form-props";
import { Holdings } from "./Holdings";
import { MarketLine } from "./MarketLine";
import { OrderTypeChoice } from "./OrderTypeChoice";

export function SpotForm({ source, onChange }: FormProps) {
  const t = useT();
  const { form, positions } = source;
  const assets = positions?.spot?.assets;
  // A sale needs coins. With the dollars in their place, a user without these coins wouldn't understand a refusal.
  const paidIn = form.spotSide === "sell" ? baseCoinOf(source) : "USDT";
  const available = availableOf(positions, paidIn) ?? 0;
  // Round down, because the exchange rejects an order for even a cent more than the account has.
  const availableText = paidIn === "USDT" ? formatMoney(floorToDecimals(available, 2)) : formatSize(available);
  const unlessHidden = (text: string) => {
    if (positions?.spotStatus === "keine_berechtigung") return t("cryptoTrade.spotKeinRecht");
    return assets ? text : "…";
  };
  const { sum, missing } = sumOf(
    { rows: assets ?? [], missing: [] },
    ({ valueUsdt }) => valueUsdt,
    ({ coin }) => coin,
  );
  return (
    <>
      <MarketLine source={source} />
      <Figures
        isWide
        of={[
          {
            label: t("cryptoTrade.spotAvailable"),
            value: unlessHidden(`${availableText} ${paidIn}`),
          },
          {
            label: t("cryptoTrade.spotTotal"),
            value: (
              <>
                {unlessHidden(`${formatMoney(sum)} USDT`)}
                <Missing names={missing} />
              </>
            ),
            isSpare: true,
          },
        ]}
      />
      <div className={ticket.halves}>
        <Segmented
          fill
          label={t("trade.sltp.direction")}
          value={form.spotSide}
          onChange={(spotSide) => onChange({ spotSide })}
          options={[
            { value: "buy", label: t("trade.buy") },
            { value: "sell", label: t("trade.sell") },
          ]}
        />
        <OrderTypeChoice form={form} onChange={onChange} />
      </div>
      <AmountFields source={source} onChange={onChange} />
      <Holdings source={source} />
    </>
  );
}
