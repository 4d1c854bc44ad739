import { useState } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { withAge } from "../../../chart/line-groups";
import { CHART_CONTROLS } from "../../../chart/price-lines/chart-controls";
import { useShownLines } from "../../../chart/use-shown-lines";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { useT } from "../../../texts";
import { Button } from "../../../ui";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import { deletePlan, movePlan, placeOfPlan } from "../../crypto/acts/plan-changes";
import { formatDecimal } from "../../crypto/decimal-text";
import { useRuleOf } from "../../crypto/pair/kept-rules";
import { accountOf } from "../../crypto/sending/exchange-commands";
import { PositionTpslDialog } from "../../crypto/stops/PositionTpslDialog";
import { liesAbove, matchPositionForPlan, plansOfSide } from "../../crypto/stops/tpsl-plans";
import { useLineOwner } from "../use-line-owner";
import styles from "./ExchangePositionLines.module.css";
import { DRAFT_ID, type DraftLevel, tpslLines } from "./tpsl-lines";

interface Props {
  chart: ChartOverlayProps;
  positions: readonly CryptoPosition[];
  plans: readonly PositionTpslPlan[] | null | undefined;
  isOld: boolean;
}

/**
 * Shows the stops and targets of the positions, and lets the user move, delete and add them. Pass another `key` when a
 * position is replaced, or changes its size or entry price. This discards a stop or target that the user is still
 * adding (`draft`).
 */
export function TpslLines({ chart, positions, plans, isOld }: Props) {
  const { panelId, digits, barsRef, exchangeRecord } = chart;
  const exchange = chart.crypto.exchangeId ?? "";
  const t = useT();
  const rule = useRuleOf(exchange, chart.crypto.pair ?? "", "futures");
  const running = CommandsStore((state) => state.running);
  const [draft, setDraft] = useState<DraftLevel | null>(null);
  /** True after the user has dragged the draft to its price. The dialog for the new stop or target is then open. */
  const [isAsking, setAsking] = useState(false);
  const [previews, setPreviews] = useState<Readonly<Record<string, number>>>({});

  const drop = () => {
    setAsking(false);
    setDraft(null);
  };
  /** Rounds a price as it will be rounded when it is sent, so that the user sees what the exchange will get. */
  const sendable = (price: number) => Number((rule && formatDecimal(price, rule.pricePrecision)) ?? price);
  const planOf = (id: string) => {
    const plan = plans?.find(({ orderId }) => orderId === id);
    const position = plan && matchPositionForPlan(plan, positions);
    return position && { ...plan, holdSide: position.holdSide };
  };
  const owner = useLineOwner(chart)(accountOf(exchange));
  const lines = tpslLines({
    positions,
    plans,
    draft,
    previews,
    hasRule: rule !== null,
    isBusy: (orderId) => runningAt({ running }, placeOfPlan(exchange, orderId)) !== undefined,
    digits,
    t,
    onDrag: (id, to) => {
      const price = sendable(to);
      if (id === DRAFT_ID) setDraft((last) => last && { ...last, price });
      else setPreviews({ [id]: price });
    },
    onDragEnd: (id, price) => {
      if (id === DRAFT_ID) {
        setDraft((last) => last && { ...last, price: sendable(price) });
        setAsking(true);
        return;
      }
      const plan = planOf(id);
      if (plan) void movePlan(plan, price, rule, { panelId, exchange });
    },
    onRemove: (id) => {
      const plan = planOf(id);
      if (id === DRAFT_ID) drop();
      else if (plan) void deletePlan(plan, { panelId, exchange });
    },
  }).map((line) => ({ ...line, ...owner }));
  useShownLines(exchangeRecord, "tpsl", {
    lines: {
      draft: lines.filter(({ source }) => source === "draft"),
      ...withAge({ cryptoTpsl: lines.filter(({ source }) => source !== "draft") }, isOld),
    },
    onDraggingChange: (dragging) => dragging || setPreviews({}),
  });

  // If `plans` is null, the exchange offers no stops and targets. If `plans` is undefined, they are still loading, but
  // the user can already add new ones.
  if (plans === null || !rule) return null;
  const drafted = positions.find(({ holdSide }) => holdSide === draft?.holdSide);
  const begin = (kind: "tp" | "sl", { holdSide, openPriceAvg }: CryptoPosition) => {
    const price = (barsRef.current.at(-1)?.close || openPriceAvg) * (liesAbove(kind, holdSide) ? 1.01 : 0.99);
    setDraft({ kind, holdSide, price: sendable(price) });
  };
  return (
    <>
      <div className={styles.drafts} {...CHART_CONTROLS}>
        {/* Without candles the chart has no prices, so a new line could neither be seen nor dragged. */}
        {(chart.hasCandles ? positions : []).map((position) => {
          const side = positions.length > 1 ? ` ${position.holdSide === "long" ? "L" : "S"}` : "";
          return (["tp", "sl"] as const).map((kind) => (
            <Button
              key={`${position.holdSide}-${kind}`}
              size="small"
              title={t(kind === "tp" ? "chart.tpsl.addTpTitle" : "chart.tpsl.addSlTitle")}
              onClick={() => begin(kind, position)}
            >
              {`+ ${kind.toUpperCase()}${side}`}
            </Button>
          ));
        })}
        {draft && <span className={styles.hint}>{t("chart.tpsl.draftHint")}</span>}
      </div>
      {isAsking && draft && drafted && (
        <PositionTpslDialog
          symbol={drafted.symbol}
          kind={draft.kind}
          triggerPrice={draft.price}
          position={drafted}
          rule={rule}
          exchange={exchange}
          plans={plansOfSide(plans, positions, drafted.holdSide)}
          onClose={drop}
          onDone={drop}
        />
      )}
    </>
  );
}
