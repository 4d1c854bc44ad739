import { useContext } from "react";
import { createPortal } from "react-dom";
import type { ChartOverlayProps } from "../../../chart/contract";
import { withAge } from "../../../chart/line-groups";
import {
  ChartPositionsFilterStore,
  hiddenConnectionsForGroup,
  isConnectionVisible,
} from "../../../chart/positions-filter-store";
import type { PriceLine } from "../../../chart/price-line";
import { CHART_CONTROLS } from "../../../chart/price-lines/chart-controls";
import { useShownLines } from "../../../chart/use-shown-lines";
import { ChartNoticeContext } from "../../../controls/chart-notice-context";
import { toExchangeSymbol } from "../../../state/accounts/symbols/crypto-catalogue";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { SettingsStore } from "../../../state/settings-store";
import { useTicketInUse } from "../../../state/trade-route/open-tickets";
import { useT } from "../../../texts";
import { plainNumber } from "../../../ui";
import { tellFault } from "../../commands/tell-outcome";
import { dispatchCloseRequest } from "../../crypto/acts/close-requests";
import { TranchenList } from "../../crypto/entries/TranchenList";
import { previewLines } from "../../crypto/liquidation/preview-line";
import { isClosingAt, makerRunKey } from "../../crypto/maker/maker-runs";
import { PositionsStatusHint } from "../../crypto/positions/PositionsStatusHint";
import { useRiskGates } from "../../crypto/risk/use-risk-gates";
import { accountOf } from "../../crypto/sending/exchange-commands";
import { useLineOwner } from "../use-line-owner";
import styles from "./ExchangePositionLines.module.css";
import { LevelChips } from "./LevelChips";
import { positionLines } from "./position-lines";
import { TpslLines } from "./TpslLines";
import { trancheLines } from "./tranche-lines";
import { useIsOld, useMark, usePairPositions, usePlans } from "./use-pair-positions";
import { useTranches } from "./use-tranches";

const NONE: readonly CryptoPosition[] = [];

/** Shows the futures positions of the chart's pair, with their entries, stops, targets and liquidation prices. */
export function ExchangePositionLines(chart: ChartOverlayProps) {
  const { crypto, exchangeRecord, group, digits, barsRef } = chart;
  const { exchangeId, pair } = crypto;
  const t = useT();
  const known = usePairPositions(chart);
  const isVisible = ChartPositionsFilterStore((state) =>
    isConnectionVisible(hiddenConnectionsForGroup(state, group), exchangeId && accountOf(exchangeId)),
  );
  const positions = isVisible ? known : NONE;
  const followed = positions.length > 0 ? exchangeId : null;
  // If no positions are known, they may just not be loaded yet. So `PositionsStatusHint` must tell the user about
  // loading problems even then. Otherwise, it would look as if no positions were open.
  const watched = pair && isVisible ? exchangeId : null;
  const mark = useMark(followed, pair);
  const plans = usePlans(followed, pair);
  const isOld = useIsOld(followed);
  const lastClose = barsRef.current.at(-1)?.close ?? 0;
  const { view, tranches, gaps, isMissing } = useTranches(chart, mark ?? lastClose, isVisible);
  const ticket = useTicketInUse(
    ({ symbol, account }) =>
      account === accountOf(exchangeId ?? "") && toExchangeSymbol(symbol, exchangeId ?? "") === pair,
  );
  const { line: preview } = previewLines.useForm(ticket ?? "");
  const place = SettingsStore((state) => state.positionsSchildOrt);
  const fields = SettingsStore((state) => state.positionsSchildFelder);

  const { exchangeName, tier } = crypto;
  const gates = useRiskGates({ exchange: exchangeId, exchangeName, tier, remembers: "page" });
  const close = ({ symbol, holdSide, cTime }: CryptoPosition, menge?: string) => {
    const request = { exchange: exchangeId ?? "", symbol, holdSide, cTime: cTime ?? null, ...(menge && { menge }) };
    const place = menge ? "an entry on the chart" : "the pill on the chart";
    dispatchCloseRequest(request, { place, panelId: chart.panelId, gates });
  };
  const closeTranche = (id: string) => {
    const tranche = tranches.find((each) => each.id === id);
    if (!tranche) return;
    // The user can still press the X of an entry while a maker run (a limit order that follows the price) is closing
    // the position. Don't close the same coins twice.
    if (isClosingAt(makerRunKey(exchangeId ?? "", pair ?? "", tranche.seite)))
      return tellFault(chart.panelId, t("maker.schliesstSchon"));
    const position = positions.find(({ holdSide }) => holdSide === tranche.seite);
    // The entries can be known while the positions can't be read.
    if (!position) return tellFault(chart.panelId, t("chart.positionCloseNoPanel"));
    close(position, plainNumber(tranche.menge));
  };
  const input = { pair: pair ?? "", positions, mark, lastClose, digits, fields, place, preview, t, onClose: close };
  const { lines, chips } = positionLines(input);
  const owner = useLineOwner(chart)(accountOf(exchangeId ?? ""));
  const owned = (list: readonly PriceLine[] = []) => list.map((line) => ({ ...line, ...owner }));
  const cryptoEntries = owned(lines.cryptoEntries);
  const trancheEntries = owned(view.linien ? trancheLines(tranches, closeTranche) : []);
  useShownLines(exchangeRecord, "positions", {
    lines: withAge({ ...lines, cryptoEntries, tranches: trancheEntries }, isOld),
  });

  const notices = useContext(ChartNoticeContext);
  return (
    <>
      {watched && notices && createPortal(<PositionsStatusHint exchange={watched} />, notices)}
      {followed && (
        <TpslLines key={identityOf(chart, positions)} chart={chart} positions={positions} plans={plans} isOld={isOld} />
      )}
      <div className={styles.list} {...CHART_CONTROLS}>
        {chips.length > 0 && <LevelChips chart={chart} levels={chips} />}
        {view.liste && (
          <TranchenList eintraege={tranches} luecken={gaps} quelleFehlt={isMissing} onSchliessen={closeTranche} />
        )}
      </div>
      {gates.dialogs}
    </>
  );
}

/**
 * Returns the React key for `TpslLines`. The key changes when a position is replaced, or changes its size or entry
 * price. React then discards a stop or target that the user was still adding for the old position.
 */
const identityOf = ({ crypto }: ChartOverlayProps, positions: readonly CryptoPosition[]) =>
  JSON.stringify([
    crypto.exchangeId,
    crypto.pair,
    positions.map(({ holdSide, size, openPriceAvg, cTime }) => [holdSide, size, openPriceAvg, cTime]).sort(),
  ]);
