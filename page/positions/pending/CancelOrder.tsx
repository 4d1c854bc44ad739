import { X } from "lucide-react";
import { useState } from "react";
import { useT } from "../../texts";
import { CommandsStore, runningAt } from "../../trading/commands/running-commands";
import { type CancelCommand, nameOfCommand, placeOfCommand } from "../../trading/crypto/sending/exchange-commands";
import { pressExchangeCommand } from "../../trading/crypto/sending/send-exchange-command";
import { ConfirmDialog, formatPrice, IconButton, plainNumber } from "../../ui";
import type { OpenExchangeOrder } from "./crypto-open-orders";

/** Asks first. A chart that shows another account's prices, or none, has no line to take the order back by. */
export function CancelOrder({ panelId, order }: { panelId: string; order: OpenExchangeOrder }) {
  const t = useT();
  const [isAsking, setAsking] = useState(false);
  const { exchange, market, symbol, orderId, size, isPlan } = order;
  const request = { symbol, orderId, exchange };
  const command: CancelCommand = isPlan
    ? { kind: "cancelPlan", request }
    : { kind: "cancel", request: { market, ...request } };
  const isSending = CommandsStore((state) => runningAt(state, placeOfCommand(command)) !== undefined);
  const values = { preis: formatPrice(order.price), menge: plainNumber(size) };
  const cancel = () => {
    setAsking(false);
    const done = () => t(isPlan ? "chartOrder.planGeloescht" : "chartOrder.storniert", values);
    void pressExchangeCommand(command, { panelId, onWanted: cancel, done });
  };
  const name = t(isPlan ? "chartOrder.planLoeschenTitel" : "chartOrder.stornierenTitel");
  return (
    <>
      <IconButton size="small" icon={<X />} label={name} disabled={isSending} onClick={() => setAsking(true)} />
      <ConfirmDialog
        open={isAsking}
        title={name}
        danger
        confirmLabel={t("chartOrder.bestaetigen")}
        cancelLabel={t("common.cancel")}
        onCancel={() => setAsking(false)}
        onConfirm={cancel}
      >
        <p>{nameOfCommand(command)}</p>
        <p>{t(isPlan ? "chartOrder.fragePlanLoeschen" : "chartOrder.frageStornieren", values)}</p>
      </ConfirmDialog>
    </>
  );
}
