import { ArrowDown, ArrowUp, Plus, Settings } from "lucide-react";
import { useCallback, useSyncExternalStore } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { usePanelFits } from "../../controls/panel-fit";
import { useT } from "../../texts";
import { Button, IconButton, Popover } from "../../ui";
import { accountLeverage } from "../crypto/panel/crypto-ticket";
import { AmountField } from "./AmountField";
import { parseChartAmount, positionHint } from "./amount";
import type { ChartDesk } from "./chart-desk";
import type { HoldSide } from "./order-lines";
import { useChartHandelPrefs } from "./prefs-store";
import styles from "./QuickTradeBar.module.css";
import { TradeSettings } from "./TradeSettings";
import type { TypedAmount } from "./use-amount";

interface Props {
  desk: ChartDesk;
  amount: TypedAmount;
  chart: ChartOverlayProps;
}

const SIDES = ["long", "short"] as const;
const WAYS = ["schnell", "guenstig"] as const;

/** Opens a position with one press, or a draft of an order that waits for its price. */
export function QuickTradeBar({ desk, amount, chart }: Props) {
  const t = useT();
  const { leiste } = useChartHandelPrefs(({ e }) => e);
  const { exchangeName } = chart.crypto;
  const corner = useTopRoom(chart);
  return (
    <div ref={corner} className={styles.corner}>
      <div className={styles.bar}>
        {leiste ? (
          <>
            <span className={styles.account}>{exchangeName}</span>
            <AmountField amount={amount} />
            <TradeButtons desk={desk} amount={amount} />
          </>
        ) : (
          <Button size="small" onClick={() => useChartHandelPrefs.getState().setze({ leiste: true })}>
            {t("chartHandel.einblenden")}
          </Button>
        )}
        <Popover
          label={t("chartHandel.einstellungen")}
          align="end"
          trigger={<IconButton label={t("chartHandel.einstellungen")} icon={<Settings />} />}
        >
          <TradeSettings exchangeName={exchangeName} />
        </Popover>
      </div>
      <div className={styles.second}>
        {leiste && <Hint desk={desk} amount={amount} chart={chart} />}
        {SIDES.map((side) => (
          <Button
            key={side}
            size="small"
            icon={<Plus />}
            title={t(side === "long" ? "chartOrder.neuKaufTitel" : "chartOrder.neuVerkaufTitel")}
            onClick={() => desk.openDraft(side)}
          >
            {t(side === "long" ? "chartOrder.kauf" : "chartOrder.verkauf")}
          </Button>
        ))}
      </div>
    </div>
  );
}

function TradeButtons({ desk, amount }: Omit<Props, "chart">) {
  const t = useT();
  const isBusy = desk.state((state) => state.isBusy);
  const hasRule = desk.state((state) => state.market.rule !== null);
  const hasRoom = usePanelFits();
  const asks = useChartHandelPrefs(({ e }) => e.fragen);
  const whyOff = isBusy
    ? "chartHandel.beschaeftigt"
    : !hasRule
      ? "chartHandel.regelFehlt"
      : !hasRoom && "trade.panelTooSmall";
  return SIDES.map((side: HoldSide) => (
    <div key={side} className={styles.side}>
      {WAYS.map((way) => (
        <Button
          key={way}
          variant={side === "long" ? "buy" : "sell"}
          icon={side === "long" ? <ArrowUp /> : <ArrowDown />}
          disabled={Boolean(whyOff)}
          title={t(whyOff || (way === "guenstig" ? "chartHandel.guenstigTitel" : "chartHandel.schnellTitel"))}
          // A key that is held down, or the second click of a double click, is no second order.
          onKeyDown={(event) => event.repeat && event.preventDefault()}
          onClick={(event) => {
            if (event.detail > 1) return;
            if (event.detail > 0) event.currentTarget.blur();
            desk.quickTrade(side, way, amount.text, asks);
          }}
        >
          {t(`chartHandel.knopf.${side}.${way}`)}
        </Button>
      ))}
    </div>
  ));
}

/** Messages at the top of the chart must not cover the buttons. */
function useTopRoom({ containerRef }: ChartOverlayProps) {
  return useCallback(
    (corner: HTMLElement | null) => {
      const area = containerRef.current?.parentElement;
      if (!corner || !area) return;
      const size = new ResizeObserver(() => area.style.setProperty("--top-room", `${corner.offsetHeight + GAP_PX}px`));
      size.observe(corner);
      return () => {
        size.disconnect();
        area.style.removeProperty("--top-room");
      };
    },
    [containerRef],
  );
}

const GAP_PX = 8;

/** What the typed amount comes to. */
function Hint({ desk, amount, chart }: Props) {
  const { onPrice, barsRef } = chart;
  const account = desk.state((state) => state.market.account);
  const text = useSyncExternalStore(onPrice, () => {
    const price = barsRef.current.at(-1)?.close ?? 0;
    const parsed = amount.text.trim() ? parseChartAmount(amount.text, "long", price, desk.amountTerms()) : null;
    return parsed?.ok ? positionHint(Number(parsed.menge), price, accountLeverage(account, "long")) : "";
  });
  return text && <span className={styles.hint}>{text}</span>;
}
