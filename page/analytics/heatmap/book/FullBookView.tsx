import { useEffect, useMemo, useState } from "react";
import { hasFullBook } from "../../../feeds/books/full-book";
import { formatPriceRange } from "../../../feeds/zones/price-range-text";
import { useT } from "../../../texts";
import { formatUsdShort, Select } from "../../../ui";
import { useHeatmap } from "../controls/use-heatmap";
import type { BookViewProps } from "./BookToolbar";
import { BookView, UnavailableBook } from "./BookView";
import { BRIGHTNESS_THRESHOLDS_USD, storeBrightness, storedBrightness } from "./book-look";
import { type FullBookFacts, FullBookHeatmap, type FullBookLook } from "./full-book-heatmap";

const EXCHANGE = "Binance";
const PRESETS = [5, 15, 30, 60, 240, 1440, 10_080];

export const FullBookView = (props: BookViewProps) =>
  hasFullBook(props.symbol) ? <FullBook {...props} /> : <UnavailableBook {...props} exchange={EXCHANGE} />;

function FullBook(props: BookViewProps) {
  const t = useT();
  const { symbol, look } = props;
  const [vollAbUsd, setVollAbUsd] = useState(storedBrightness);
  const whole = useMemo<FullBookLook>(
    () => ({ ...look, vollAbUsd, sideWords: { bid: t("zones.sideBid"), ask: t("zones.sideAsk") } }),
    [look, vollAbUsd, t],
  );
  const [heatmap, facts] = useHeatmap(() => new FullBookHeatmap(symbol, whole));
  useEffect(() => heatmap.setLook(whole), [heatmap, whole]);
  const { hasData, levelCount, dataMinutes } = facts;
  const notice = noticeOf(facts);
  return (
    <BookView
      {...props}
      heatmap={heatmap}
      facts={facts}
      presets={PRESETS}
      exchange={EXCHANGE}
      looks={
        <Select
          label={t("liqmap.hellTitel")}
          hideLabel
          title={t("liqmap.hellTitel")}
          value={vollAbUsd}
          onChange={(usd) => {
            storeBrightness(usd);
            setVollAbUsd(usd);
          }}
          options={[0, ...BRIGHTNESS_THRESHOLDS_USD].map((usd) => ({
            value: usd,
            label: usd === 0 ? t("liqmap.hellVergleich") : t("liqmap.hellAb", { wert: formatUsdShort(usd) }),
          }))}
        />
      }
      notice={notice && t(notice)}
      readMore={({ price }) => {
        const zone = heatmap.zoneAt(price);
        if (!zone) return [];
        const range = formatPriceRange(zone.priceLow, zone.priceHigh);
        return [[t("liqmap.tooltipZone"), formatUsdShort(zone.notionalUsd) + (range && ` (${range})`)]];
      }}
      isConnecting={!hasData}
      origin={t("liqmap.sourceBinanceFull")}
      amount={[
        levelCount === null ? null : t("liqmap.bookLevels", { n: levelCount }),
        dataMinutes >= 1 ? t("liqmap.dataFor", { min: dataMinutes }) : null,
      ]}
    />
  );
}

function noticeOf({ status, isLearning }: FullBookFacts): string | null {
  if (status === "error") return "liqmap.histError";
  if (status === "loading") return "liqmap.histLoading";
  if (status === "none") return "liqmap.histNone";
  return isLearning ? "liqmap.fullbookLearning" : null;
}
