import { useState } from "react";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { useT } from "../../texts";
import { ConfirmDialog, Field, Notice } from "../../ui";
import { tpslLines } from "../chart-lines/positions/tpsl-lines";
import { usePlans } from "../chart-lines/positions/use-pair-positions";
import { isStop, WaitingLevels } from "../chart-lines/WaitingLevels";
import { CommandsStore, runningAt } from "../commands/running-commands";
import { deletePlan, movePlan, placeOfPlan } from "../crypto/acts/plan-changes";
import { pairDigits } from "../crypto/figures";
import { useExchangePositions, usePairMeta } from "../crypto/panel/use-pair-data";
import { PositionTpslDialog } from "../crypto/stops/PositionTpslDialog";
import { liesAbove, plansOfSide } from "../crypto/stops/tpsl-plans";
import { isJustSet } from "../crypto/stops/use-tpsl-order";
import { useClosingOrders } from "./use-closing-orders";

interface Props {
  exchange: string;
  position: CryptoPosition;
  onClose(): void;
}

/**
 * The dialog with all orders that wait to close a position. The user can also add a stop or target. Used where no chart
 * shows these orders, for example in the list of open positions.
 */
export function PositionStops({ exchange, position, onClose }: Props) {
  const t = useT();
  const { symbol, holdSide, markPrice, openPriceAvg } = position;
  const { rule, orders, isUnknown, asked, dropAsked } = useClosingOrders(exchange, position);
  const { errorKey } = usePairMeta(exchange, symbol, "futures");
  const plans = usePlans(exchange, symbol);
  const { reply } = useExchangePositions(exchange);
  const positions = reply?.futures?.positions.filter((one) => one.symbol === symbol) ?? [];
  const running = CommandsStore((state) => state.running);
  const [kind, setKind] = useState<"tp" | "sl">("sl");
  const own = plansOfSide(plans, positions, holdSide);
  const [isTyping, setTyping] = useState(false);
  const [hasChanged, setChanged] = useState(false);
  // Look only once, so that no price is suggested while the dialog is open and the list is still being loaded.
  const [justSet] = useState(() =>
    (["sl", "tp"] as const).filter((each) => isJustSet({ exchange, symbol, position, kind: each })),
  );
  const change = (id: string, action: (plan: (typeof own)[number]) => Promise<void>) => {
    const plan = own.find(({ orderId }) => orderId === id);
    if (!plan) return;
    setChanged(true);
    void action({ ...plan, holdSide });
  };
  // This dialog covers its panel, so the messages about a stop are shown over the page.
  const place = { panelId: "", exchange };
  // Keep the first price, so that the suggested price doesn't change while the dialog is open.
  const [market] = useState(markPrice || openPriceAvg);
  const levels = tpslLines({
    positions,
    plans: own,
    draft: null,
    previews: {},
    hasRule: rule !== null,
    isBusy: (orderId) => runningAt({ running }, placeOfPlan(exchange, orderId)) !== undefined,
    digits: pairDigits(rule, market),
    t,
    onDrag: () => {},
    onDragEnd: (id, price) => change(id, (plan) => movePlan(plan, price, rule, place)),
    onRemove: (id) => change(id, (plan) => deletePlan(plan, place)),
  });
  const waiting = [...levels, ...orders];
  const hasOne = justSet.includes(kind) || waiting.some((level) => isStop(level) === (kind === "sl"));
  return (
    <PositionTpslDialog
      symbol={symbol}
      kind={kind}
      // Who has just moved or deleted a stop, and then presses the largest button, doesn't want another one.
      triggerPrice={hasChanged || hasOne ? null : market * (liesAbove(kind, holdSide) ? 1.01 : 0.99)}
      position={position}
      rule={rule}
      exchange={exchange}
      plans={own}
      // Who types a new price for a waiting stop, and then presses the largest button, doesn't want a second stop.
      obstacle={waiting.length > 0 ? isTyping && t("chart.tpsl.otherPriceTyped") : undefined}
      onKind={setKind}
      onClose={onClose}
      onDone={onClose}
    >
      {waiting.length > 0 && (
        <Field label={t("chart.tpsl.existing")}>
          {() => <WaitingLevels levels={waiting} market={markPrice} onTyping={setTyping} />}
        </Field>
      )}
      {!rule && errorKey && <Notice tone="danger">{t(`cryptoTrade.err.${errorKey}`, { symbol })}</Notice>}
      {isUnknown && <Notice tone="warning">{t("chart.tpsl.ordersUnknown")}</Notice>}
      {asked && (
        <ConfirmDialog
          open
          title={t("chartOrder.stornierenTitel")}
          danger
          confirmLabel={t("cryptoLevelLines.yes")}
          cancelLabel={t("makerLauf.nein")}
          onCancel={dropAsked}
          onConfirm={() => {
            setChanged(true);
            dropAsked();
            asked.yes();
          }}
        >
          {asked.question}
        </ConfirmDialog>
      )}
    </PositionTpslDialog>
  );
}
