import { X } from "lucide-react";
import { useState } from "react";
import { useT } from "../../texts";
import { CommandsStore, runningAt } from "../../trading/commands/running-commands";
import { takeAway, waitingOrder } from "../../trading/crypto/acts/take-away";
import { type CancelCommand, nameOfCommand, placeOfCommand } from "../../trading/crypto/sending/exchange-commands";
import { ConfirmDialog, IconButton } from "../../ui";
import type { OpenExchangeOrder } from "./crypto-open-orders";
import { formatOrderPrice } from "./pending-formats";

/**
 * A button in the list of open orders. Asks the user for confirmation, and then cancels the order at the exchange.
 * Orders can also be cancelled in a chart, but not every chart shows them.
 */
export function CancelOrder({ panelId, order }: { panelId: string; order: OpenExchangeOrder }) {
  const t = useT();
  const [asked, setAsked] = useState<{ yes: () => void } | null>(null);
  const { exchange, market, symbol, orderId, price, size, isPlan, line } = order;
  const request = { symbol, orderId, exchange };
  const command: CancelCommand = isPlan
    ? { kind: "cancelPlan", request }
    : { kind: "cancel", request: { market, ...request } };
  const isSending = CommandsStore((state) => runningAt(state, placeOfCommand(command)) !== undefined);
  const waiting = { ...waitingOrder(command, price, size), line };
  const name = t(isPlan ? "chartOrder.planLoeschenTitel" : "chartOrder.stornierenTitel");
  return (
    <>
      <IconButton
        size="small"
        icon={<X />}
        label={`${name}: ${symbol} ${formatOrderPrice(symbol, null, price)}`}
        disabled={isSending}
        onClick={() =>
          takeAway(waiting, { place: "the list of pending orders", panelId, ask: (yes) => setAsked({ yes }) })
        }
      />
      <ConfirmDialog
        open={asked !== null}
        title={name}
        danger
        confirmLabel={t("cryptoLevelLines.yes")}
        cancelLabel={t("makerLauf.nein")}
        onCancel={() => setAsked(null)}
        onConfirm={() => {
          setAsked(null);
          asked?.yes();
        }}
      >
        <p>{nameOfCommand(command)}</p>
        <p>{waiting.question}</p>
      </ConfirmDialog>
    </>
  );
}
