import { CircleSlash, LocateFixed, Minus, Plus } from "lucide-react";
import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { LinkGroupDot } from "../../controls/LinkGroupDot";
import { marketDigits } from "../../feeds/use-known-accounts";
import { useNow } from "../../state/use-now";
import { useLinkedSymbol } from "../../state/workspace/panel-links";
import { useT } from "../../texts";
import {
  Button,
  classes,
  EmptyState,
  formatAge,
  formatPrice,
  IconButton,
  LoadingState,
  Panel,
  PanelToolbar,
  ToolbarSpace,
  useRoom,
} from "../../ui";
import { FoldedTools } from "../canvas/FoldedTools";
import { useCanvas } from "../canvas/use-canvas";
import { OrderFlowExplainer, type OrderFlowInsight } from "../source/OrderFlowExplainer";
import { OrderFlowToolbar } from "../source/OrderFlowToolbar";
import { ORDERFLOW_EXCHANGE_LABELS, type ResolvedOrderflowSource } from "../source/orderflow-source";
import { OrderflowStore } from "../source/orderflow-store";
import { ReferenceMarketBanner } from "../source/ReferenceMarketBanner";
import { useOrderFlowSource } from "../source/use-order-flow-source";
import { analyzeBookImbalance, domInsights } from "./book-imbalance";
import styles from "./DomLadder.module.css";
import { Ladder, type LadderFacts } from "./ladder";
import { attachLadderGestures } from "./ladder-gestures";

/** From this width on, the toolbar has room for all tools. */
const ALL_TOOLS_WIDTH = 660;

/** Shows the order book of an exchange as a ladder of prices. */
export function DomLadderPanel({ panelId, symbol: own = "BTCUSD" }: { panelId: string; symbol?: string }) {
  const t = useT();
  const { symbol } = useLinkedSymbol(panelId, own);
  const resolved = useOrderFlowSource(symbol);
  const [ladder] = useState(() => new Ladder());
  const facts = useSyncExternalStore(ladder.subscribe, ladder.getFacts);
  useEffect(() => (resolved ? ladder.follow(symbol, resolved) : undefined), [ladder, symbol, resolved]);
  const insights = useInsights(ladder, resolved ? facts.state : "empty", marketDigits(symbol));
  const [ref, room] = useRoom();
  return (
    <Panel className={styles.panel}>
      <div ref={ref}>
        <PanelToolbar label={`${t("dom.title")} · ${symbol}`}>
          <span className={styles.symbol}>{symbol}</span>
          <LinkGroupDot panelId={panelId} />
          <FoldedTools label={t("zones.style")} isFolded={room.width < ALL_TOOLS_WIDTH}>
            <OrderFlowToolbar />
          </FoldedTools>
          <ToolbarSpace />
          {resolved && <LadderTools ladder={ladder} facts={facts} />}
        </PanelToolbar>
      </div>
      <ReferenceMarketBanner resolved={resolved} />
      {resolved ? (
        <LadderBody panelId={panelId} symbol={symbol} ladder={ladder} facts={facts} source={resolved} />
      ) : (
        <EmptyState icon={<CircleSlash />} title={t("orderflow.noForex")} />
      )}
      <OrderFlowExplainer panelKind="dom" insights={insights} />
    </Panel>
  );
}

interface Props {
  ladder: Ladder;
  facts: LadderFacts;
}

function LadderTools({ ladder, facts: { multiplier, isAuto } }: Props) {
  const t = useT();
  return (
    <span className={styles.tools}>
      <IconButton label={t("dom.aggFiner")} icon={<Minus />} onClick={() => ladder.changeAggregation(-1)} />
      <span className={styles.multiplier}>{multiplier}×</span>
      <IconButton label={t("dom.aggCoarser")} icon={<Plus />} onClick={() => ladder.changeAggregation(1)} />
      <IconButton label={t("dom.center")} icon={<LocateFixed />} onClick={() => ladder.centre()} />
      <Button variant="ghost" title={t("dom.autoCenter")} pressed={isAuto} onClick={() => ladder.toggleAuto()}>
        AUTO
      </Button>
    </span>
  );
}

interface BodyProps extends Props {
  panelId: string;
  symbol: string;
  source: ResolvedOrderflowSource;
}

function LadderBody({ panelId, symbol, ladder, facts, source }: BodyProps) {
  const t = useT();
  const { state, step, isSpreadVisible, oldSeconds } = facts;
  const market = t(source.marketType === "futures" ? "orderflow.marketFutures" : "orderflow.marketSpot");
  if (state === "loading") return <LoadingState title={t("dom.loading")} />;
  if (state === "empty") return <EmptyState title={t("dom.noData", { symbol })} />;
  return (
    <>
      <div className={styles.captions} aria-hidden>
        <span>{t("dom.bid")}</span>
        <span>{t("dom.price")}</span>
        <span>{t("dom.ask")}</span>
      </div>
      <div className={classes(styles.ladder, oldSeconds !== null && styles.old)}>
        <LadderCanvas panelId={panelId} symbol={symbol} ladder={ladder} />
        {!isSpreadVisible && (
          <IconButton
            className={styles.back}
            variant="default"
            label={t("dom.center")}
            icon={<LocateFixed />}
            onClick={() => ladder.centre()}
          />
        )}
      </div>
      <footer className={styles.footer}>
        {oldSeconds === null ? (
          t("orderflow.sourceLive", { exchange: ORDERFLOW_EXCHANGE_LABELS[source.exchange], market })
        ) : (
          <span className={styles.warning} role="status">
            {t("chart.streamStale")} · {formatAge(oldSeconds * 1000)}
          </span>
        )}
        <span>Δ {formatPrice(step, marketDigits(symbol))}</span>
      </footer>
    </>
  );
}

function LadderCanvas({ panelId, symbol, ladder }: { panelId: string; symbol: string; ladder: Ladder }) {
  const t = useT();
  const canvas = useCanvas(`ladder ${panelId}`, ladder);
  const unit = OrderflowStore((state) => state.unit);
  useEffect(() => ladder.setTexts({ unit, words: { spread: t("dom.spread"), mid: t("dom.mid") } }), [ladder, unit, t]);
  useEffect(() => (canvas.current ? attachLadderGestures(canvas.current, ladder) : undefined), [ladder, canvas]);
  return <canvas ref={canvas} role="img" aria-label={`${t("dom.title")} ${symbol}`} />;
}

const DOM_INSIGHT_REFRESH_MS = 5000;

/** Returns statements about the order book. To be readable, the statements change only every few seconds. */
function useInsights(ladder: Ladder, state: LadderFacts["state"], digits: number): readonly OrderFlowInsight[] {
  const t = useT();
  const now = useNow(DOM_INSIGHT_REFRESH_MS);
  return useMemo(() => {
    const { book } = ladder;
    return book && state === "ready" ? domInsights(analyzeBookImbalance(book), t, digits) : [];
  }, [ladder, state, digits, t, now]);
}
