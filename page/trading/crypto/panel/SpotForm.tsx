import { Missing } from "../../../controls/Missing";
import { sumOf } from "../../../state/partial-list";
import { useT } from "../../../texts";
import { formatMoney, Segmented } from "../../../ui";
import ticket from "../../Ticket.module.css";
import { AmountFields } from "./AmountFields";
import { Figures } from "./Figures";
import type { FormProps } from "./form-props";
import { Holdings } from "./Holdings";
import { MarketLine } from "./MarketLine";
import { OrderTypeChoice } from "./OrderTypeChoice";

export function SpotForm({ source, onChange }: FormProps) {
  const t = useT();
  const { form, positions } = source;
  const assets = positions?.spot?.assets;
  const usdt = assets?.find(({ coin }) => coin === "USDT");
  const money = (amount: number | null) => {
    if (positions?.spotStatus === "keine_berechtigung") return t("cryptoTrade.spotKeinRecht");
    return assets ? `${formatMoney(amount)} USDT` : "…";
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
            value: money(usdt ? usdt.available : 0),
          },
          {
            label: t("cryptoTrade.spotTotal"),
            value: (
              <>
                {money(sum)}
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
