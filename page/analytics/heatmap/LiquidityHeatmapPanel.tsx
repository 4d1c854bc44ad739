import { useState } from "react";
import { useLinkedSymbol } from "../../state/workspace/panel-links";
import { Panel } from "../../ui";
import { OrderFlowExplainer } from "../source/OrderFlowExplainer";
import {
  type BookLook,
  type BookSource,
  storedPalette,
  storedSides,
  storedSource,
  storePalette,
  storeSides,
  storeSource,
} from "./book/book-look";
import { FullBookView } from "./book/FullBookView";
import { NearBookView } from "./book/NearBookView";
import styles from "./controls/Heatmap.module.css";

/** Shows the orders in an exchange's order book over time and price. The larger the orders, the brighter the colour. */
export function LiquidityHeatmapPanel({ panelId, symbol: own = "BTCUSD" }: { panelId: string; symbol?: string }) {
  const { symbol } = useLinkedSymbol(panelId, own);
  const [source, setSource] = useState<BookSource>(storedSource);
  const [look, setLook] = useState<BookLook>(() => ({ palette: storedPalette(), seiten: storedSides() }));
  const View = source === "binance" ? FullBookView : NearBookView;
  return (
    <Panel className={styles.panel}>
      <View
        key={symbol}
        panelId={panelId}
        symbol={symbol}
        source={source}
        onSourceChange={(next) => {
          storeSource(next);
          setSource(next);
        }}
        look={look}
        onLookChange={(change) => {
          if (change.palette) storePalette(change.palette);
          if (change.seiten !== undefined) storeSides(change.seiten);
          setLook((now) => ({ ...now, ...change }));
        }}
      />
      <OrderFlowExplainer panelKind="liquidityHeatmap" />
    </Panel>
  );
}
