import { useEffect } from "react";
import { bitgetSymbolOf } from "../../../feeds/catalogue";
import { useT } from "../../../texts";
import { useHeatmap } from "../controls/use-heatmap";
import type { BookViewProps } from "./BookToolbar";
import { BookView, UnavailableBook } from "./BookView";
import { NearBookHeatmap } from "./near-book-heatmap";

const EXCHANGE = "Bitget";
const PRESETS = [5, 15, 30, 60];

export const NearBookView = (props: BookViewProps) =>
  bitgetSymbolOf(props.symbol) ? <NearBook {...props} /> : <UnavailableBook {...props} exchange={EXCHANGE} />;

function NearBook(props: BookViewProps) {
  const t = useT();
  const { symbol, look } = props;
  const [heatmap, facts] = useHeatmap(() => new NearBookHeatmap(symbol, look));
  useEffect(() => heatmap.setLook(look), [heatmap, look]);
  const { status, frameCount, isFilling, recordedMinutes } = facts;
  const hasServer = status === "server";

  const notice = () => {
    if (status === "error") return t("liqmap.histError");
    if (status === "loading") return t("liqmap.histLoading");
    return !hasServer && isFilling ? t("liqmap.filling", { min: recordedMinutes ?? 0 }) : null;
  };
  const amount = () => {
    if (frameCount === 0) return null;
    if (hasServer) return frameCount < 60 ? null : t("liqmap.dataFor", { min: Math.floor(frameCount / 60) });
    return recordedMinutes === null || isFilling ? null : t("liqmap.recordedFor", { min: recordedMinutes });
  };
  return (
    <BookView
      {...props}
      heatmap={heatmap}
      facts={facts}
      presets={PRESETS}
      exchange={EXCHANGE}
      notice={notice()}
      isConnecting={frameCount === 0}
      origin={t("liqmap.sourceBitget")}
      amount={[amount()]}
    />
  );
}
