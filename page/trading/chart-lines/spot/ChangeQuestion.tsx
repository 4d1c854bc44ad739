import { useState } from "react";
import { SettingsStore } from "../../../state/settings-store";
import { useT } from "../../../texts";
import { Checkbox, ConfirmDialog, formatSize, Notice } from "../../../ui";
import { atOnceText } from "../../crypto/orders/at-once";
import { spotOrderName } from "./spot-lines";
import { openSizeOf, type SpotOrder } from "./spot-orders";

export interface AskedChange {
  order: SpotOrder;
  /** Null if the order should be cancelled. */
  newPrice: number | null;
  /** True if the order would be filled immediately at its new price, null if that is unknown. See `fillsAtOnce`. */
  isAtOnce: boolean | null;
  yes: () => void;
}

interface Props {
  change: AskedChange;
  coin: string;
  price: (value: number) => string;
  onConfirm: () => void;
  onCancel: () => void;
}

/**
 * Asks before a spot order is cancelled or moved. The user can switch this question off, except for a move that may
 * fill the order immediately.
 */
export function ChangeQuestion({ change: { order, newPrice, isAtOnce }, coin, price, onConfirm, onCancel }: Props) {
  const t = useT();
  const [isLast, setLast] = useState(false);
  const oldPrice = price(order.price ?? 0);
  const what = `${spotOrderName(order.side, t)} ${formatSize(openSizeOf(order))} ${coin}`;
  return (
    <ConfirmDialog
      open
      title={t(newPrice === null ? "cryptoLevelLines.cancelQuestion" : "cryptoLevelLines.moveQuestion")}
      confirmLabel={t("cryptoLevelLines.yes")}
      cancelLabel={t("makerLauf.nein")}
      onCancel={onCancel}
      onConfirm={() => {
        if (isLast) SettingsStore.getState().setCryptoOrderMoveConfirm(false);
        onConfirm();
      }}
    >
      {newPrice === null ? (
        <p>{`${what} ${t("cryptoLevelLines.cancelAt", { price: oldPrice })}`}</p>
      ) : (
        <>
          <p>{`${what}: ${t("cryptoLevelLines.moveFromTo", { oldPrice, newPrice: price(newPrice) })}`}</p>
          <p>{t("cryptoLevelLines.moveExplanation")}</p>
          {isAtOnce !== false && <Notice tone="warning">{atOnceText(isAtOnce)}</Notice>}
        </>
      )}
      {order.side === "sell" && <Notice tone="warning">{t("cryptoLevelLines.limitSellWarning")}</Notice>}
      {isAtOnce === false && (
        <Checkbox label={t("cryptoLevelLines.dontAskAgain")} checked={isLast} onChange={setLast} />
      )}
    </ConfirmDialog>
  );
}
