import { SlidersHorizontal } from "lucide-react";
import type { ReactNode } from "react";
import { LinkGroupDot } from "../../../controls/LinkGroupDot";
import { useT } from "../../../texts";
import { IconButton, PanelToolbar, Popover, Segmented, ToolbarSpace, useRoom } from "../../../ui";
import { OrderFlowMarketToggle, OrderFlowUnitToggle } from "../../source/OrderFlowToolbar";
import styles from "../controls/Heatmap.module.css";
import { HeatmapPaletteToggle } from "../controls/HeatmapPaletteToggle";
import { HeatmapControlsHint } from "../controls/ViewTools";
import type { BookLook, BookSource } from "./book-look";

export interface BookViewProps {
  panelId: string;
  symbol: string;
  source: BookSource;
  onSourceChange(source: BookSource): void;
  look: BookLook;
  onLookChange(change: Partial<BookLook>): void;
}

interface Props extends BookViewProps {
  /** Further controls for the look of the heatmap. */
  looks?: ReactNode;
  /** Controls for the view, such as zoom and pause. Undefined if the market has no heatmap. */
  children?: ReactNode;
}

/** From this width on, all controls are side by side. In a narrower toolbar, they are behind one button. */
const ALL_TOOLS_WIDTH = 1180;

export function BookToolbar({ looks: further, children, ...props }: Props) {
  const t = useT();
  const [ref, room] = useRoom();
  const { panelId, symbol, source, onSourceChange, look, onLookChange } = props;
  const looks = (
    <>
      <OrderFlowMarketToggle off={t("orderflow.spotBookOnly")} />
      <OrderFlowUnitToggle off={t("orderflow.spotBookOnly")} />
      <BookSourceToggle source={source} onChange={onSourceChange} />
      <HeatmapPaletteToggle
        palette={look.palette}
        onPaletteChange={(palette) => onLookChange({ palette })}
        seiten={look.seiten}
        onSeitenChange={(seiten) => onLookChange({ seiten })}
      />
      {further}
    </>
  );
  const title = t("zones.style");
  return (
    <div ref={ref}>
      <PanelToolbar label={`${t("liqmap.title")} · ${symbol}`}>
        <span className={styles.symbol}>{symbol}</span>
        <LinkGroupDot panelId={panelId} />
        {room.width >= ALL_TOOLS_WIDTH ? (
          looks
        ) : (
          <Popover label={title} trigger={<IconButton label={title} icon={<SlidersHorizontal />} />}>
            <div className={styles.looks}>{looks}</div>
          </Popover>
        )}
        {children && <HeatmapControlsHint />}
        <ToolbarSpace />
        {children}
      </PanelToolbar>
    </div>
  );
}

function BookSourceToggle({ source, onChange }: { source: BookSource; onChange(source: BookSource): void }) {
  const t = useT();
  const hint = t("liqmap.sourceToggle");
  return (
    <Segmented
      label={hint}
      value={source}
      onChange={onChange}
      options={[
        { value: "binance", label: t("liqmap.srcBinanceFullBtn"), hint },
        { value: "bitget", label: t("liqmap.srcBitgetBtn"), hint },
      ]}
    />
  );
}
