import { useT } from "../../../texts";
import { Segmented } from "../../../ui";
import type { CryptoForm } from "./crypto-form";

interface Props {
  form: CryptoForm;
  onChange: (patch: Partial<CryptoForm>) => void;
}

export function OrderTypeChoice({ form, onChange }: Props) {
  const t = useT();
  return (
    <Segmented
      fill
      label={`${t("cryptoTrade.typeMarket")} / ${t("cryptoTrade.typeLimit")}`}
      value={form.orderType}
      onChange={(orderType) => onChange({ orderType })}
      options={[
        { value: "market", label: t("cryptoTrade.typeMarket") },
        { value: "limit", label: t("cryptoTrade.typeLimit") },
      ]}
    />
  );
}
