import { ArrowDown, ArrowUp, Ellipsis, Plus, Settings } from "lucide-react";
import { useCallback, useState } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { CHART_CONTROLS } from "../../chart/price-lines/chart-controls";
import { usePanelFits } from "../../controls/panel-fit";
import { useT } from "../../texts";
import { Button, IconButton, Popover } from "../../ui";
import { restFault } from "../crypto/order-rules";
import type { HoldSide } from "../crypto/orders/order-lines";
import { accountLeverage } from "../crypto/panel/crypto-ticket";
import { priceOf } from "../crypto/positions/pair-prices";
import { AmountField } from "./AmountField";
import { parseChartAmount, positionHint } from "./amount";
import type { ChartDesk } from "./chart-desk";
import { useChartHandelPrefs } from "./prefs-store";
import styles from "./QuickTradeBar.module.css";
import { TradeSettings } from "./TradeSettings";
import { tradedAccount, useTicketOnSpot } from "./traded-account";
import type { TypedAmount } from "./use-amount";

interface Props {
  desk: ChartDesk;
  amount: TypedAmount;
  chart: ChartOverlayProps;
}

const SIDES = ["long", "short"] as const;
const WAYS = ["schnell", "guenstig"] as const;

/** Shows buttons that open a position with one press, and buttons that prepare a limit or stop order on the chart. */
export function QuickTradeBar({ desk, amount, chart }: Props) {
  const t = useT();
  const { leiste } = useChartHandelPrefs(({ e }) => e);
  const { exchangeName } = chart.crypto;
  const [corner, width] = useCorner(chart);
  const isNarrow = width < ROOMY_WIDTH;
  const hasWords = width >= WORDS_WIDTH;
  const terms = desk.state(({ market }) => market.account);
  const account = <small className={styles.account}>{tradedAccount(exchangeName, terms)}</small>;
  const settings = t("chartHandel.einstellungen");
  return (
    <div ref={corner} className={styles.corner} {...CHART_CONTROLS}>
      <div className={styles.bar}>
        {leiste ? (
          <>
            {hasWords && account}
            <AmountField amount={amount} />
            <TradeButtons desk={desk} amount={amount} ways={isNarrow ? ["schnell"] : WAYS} hasWords={hasWords} />
          </>
        ) : (
          <Button size="small" onClick={() => useChartHandelPrefs.getState().setze({ leiste: true })}>
            {t("chartHandel.einblenden")}
          </Button>
        )}
        <Popover
          label={settings}
          align="end"
          trigger={<IconButton label={settings} icon={isNarrow ? <Ellipsis /> : <Settings />} />}
        >
          {(close) => (
            <>
              {isNarrow && (
                <div className={styles.menu}>
                  {leiste && <TradeButtons desk={desk} amount={amount} ways={["guenstig"]} hasWords onDone={close} />}
                  <DraftButtons desk={desk} onDone={close} />
                </div>
              )}
              <TradeSettings exchangeName={exchangeName} />
            </>
          )}
        </Popover>
      </div>
      <div className={styles.second}>
        {leiste && !hasWords && account}
        {leiste && <Hint desk={desk} amount={amount} />}
        {!isNarrow && <DraftButtons desk={desk} />}
      </div>
    </div>
  );
}

interface ButtonsProps extends Pick<Props, "desk"> {
  /** Called after a press. Closes the menu, because the next step, such as confirming the order, is on the chart. */
  onDone?: () => void;
}

function DraftButtons({ desk, onDone }: ButtonsProps) {
  const t = useT();
  return SIDES.map((side) => (
    <Button
      key={side}
      size="small"
      icon={<Plus />}
      title={t(side === "long" ? "chartOrder.neuKaufTitel" : "chartOrder.neuVerkaufTitel")}
      onClick={() => {
        desk.openDraft(side);
        onDone?.();
      }}
    >
      {t(side === "long" ? "chartOrder.kauf" : "chartOrder.verkauf")}
    </Button>
  ));
}

interface TradeButtonsProps extends ButtonsProps, Pick<Props, "amount"> {
  ways: readonly (typeof WAYS)[number][];
  /** False if the buttons only show an arrow. */
  hasWords: boolean;
}

function TradeButtons({ desk, amount, ways, hasWords, onDone }: TradeButtonsProps) {
  const t = useT();
  const isBusy = desk.state((state) => state.isBusy);
  const rule = desk.state((state) => state.market.rule);
  const hasAccount = desk.state((state) => state.market.account !== null);
  const hasRoom = usePanelFits();
  const asks = useChartHandelPrefs(({ e }) => e.fragen);
  const isFuturesKnown = desk.state((state) => state.isFuturesKnown);
  const mayMeanSpot = useTicketOnSpot(desk.place.exchange) && !isFuturesKnown;
  const rests = restFault(rule, false);
  const whyOff = isBusy
    ? "chartHandel.beschaeftigt"
    : !rule
      ? "chartHandel.regelFehlt"
      : rests
        ? `cryptoTrade.err.${rests}`
        : !hasAccount
          ? "chartHandel.kontoUnbekannt"
          : !hasRoom && "trade.panelTooSmall";
  return SIDES.map((side: HoldSide) => (
    <div key={side} className={styles.side}>
      {ways.map((way) => (
        <Button
          key={way}
          variant={side === "long" ? "buy" : "sell"}
          icon={side === "long" ? <ArrowUp /> : <ArrowDown />}
          disabled={Boolean(whyOff)}
          title={t(whyOff || (way === "guenstig" ? "chartHandel.guenstigTitel" : "chartHandel.schnellTitel"))}
          aria-label={t(`chartHandel.knopf.${side}.${way}`)}
          onClick={() => {
            desk.quickTrade(side, way, amount.text, asks || mayMeanSpot);
            onDone?.();
          }}
        >
          {hasWords && t(`chartHandel.knopf.${side}.${way}`)}
        </Button>
      ))}
    </div>
  ));
}

/**
 * Widths in em. Below `ROOMY_WIDTH`, some buttons move into a menu, so that the price lines' pills have space beside
 * the bar. Below `WORDS_WIDTH`, the buttons only show arrows.
 */
const ROOMY_WIDTH = 72;
const WORDS_WIDTH = 34;
const GAP_PX = 8;

/**
 * Returns the available width in em. Also tells the chart how much space the bar takes, so that messages don't cover
 * the bar, and the bar doesn't cover the newest candles.
 */
function useCorner({ containerRef, refitPriceAxis }: ChartOverlayProps) {
  const [width, setWidth] = useState(0);
  const ref = useCallback(
    (corner: HTMLElement | null) => {
      const area = containerRef.current?.parentElement;
      if (!corner || !area) return;
      const size = new ResizeObserver(() => {
        area.style.setProperty("--top-room", `${corner.offsetHeight + GAP_PX}px`);
        // Don't count the hint, which appears and disappears while the user types: the prices would move each time.
        const lasting = corner.querySelectorAll<HTMLElement>(`.${styles.bar}, .${styles.account}`);
        const bottom = Math.max(...Array.from(lasting, (part) => part.offsetTop + part.offsetHeight));
        area.style.setProperty("--top-buttons", `${corner.offsetTop + bottom}px`);
        refitPriceAxis();
        setWidth(Math.floor(corner.offsetWidth / Number.parseFloat(getComputedStyle(corner).fontSize)));
      });
      size.observe(corner);
      // Observe the first row, too, because the account's name can move below this row while the corner keeps its size.
      if (corner.firstElementChild) size.observe(corner.firstElementChild);
      return () => {
        size.disconnect();
        area.style.removeProperty("--top-room");
        area.style.removeProperty("--top-buttons");
        refitPriceAxis();
      };
    },
    [containerRef, refitPriceAxis],
  );
  return [ref, width] as const;
}

/** Shows the value and the margin of a position with the typed amount. */
function Hint({ desk, amount }: Omit<Props, "chart">) {
  const account = desk.state((state) => state.market.account);
  const text = desk.view().prices((prices) => {
    const price = priceOf(prices) ?? 0;
    const parsed = amount.text.trim() ? parseChartAmount(amount.text, "long", price, desk.amountTerms()) : null;
    return parsed?.ok ? positionHint(Number(parsed.menge), price, accountLeverage(account, "long")) : "";
  });
  return text && <span className={styles.hint}>{text}</span>;
}
