import { useT } from "../../texts";
import { Button } from "../../ui";
import { formatCryptoSize } from "../crypto/figures";
import { MakerRunStore, makerRunKey } from "../crypto/maker/maker-runs";
import { MakerEntryStore } from "../crypto/maker-store";
import { mayRunToClose } from "../crypto/order-rules";
import { useRuleOf } from "../crypto/pair/kept-rules";
import { usePairMeta } from "../crypto/panel/use-pair-data";
import { closeShare, closingShare, percentOf, type SectionNow, type Share, type ShareClose } from "./close-share";
import styles from "./Section.module.css";

interface Props extends Pick<ShareClose, "panelId" | "exchange" | "position"> {
  share: Share;
  now: () => SectionNow;
  onDone: () => void;
}

/** Names the size that would really be closed, cut as the exchange takes it, and closes that one. */
export function CloseQuestion({ panelId, exchange, position, share, now, onDone }: Props) {
  const t = useT();
  const { symbol, holdSide, available, leverage } = position;
  const { errorKey } = usePairMeta(exchange, symbol, "futures");
  const rule = useRuleOf(exchange, symbol, "futures");
  const isHeld = MakerRunStore(({ belegt }) => belegt[makerRunKey(exchange, symbol, holdSide)] !== undefined);
  const isMaker = MakerEntryStore(({ e }) => e.aktivSchliessen) && mayRunToClose(rule) && !isHeld;
  const order = closingShare(position, share, rule);
  const isReading = !order.ok && !rule && !errorKey;
  const fault = order.ok || isReading ? null : rule ? order.errorKey : errorKey;
  const size = order.ok ? Number(order.body.size) : available * share;
  const close = () => {
    if (!order.ok) return;
    const asked = { panelId, exchange, position, order: order.body };
    now().gates.withCommunityAck(() => {
      onDone();
      closeShare(asked, now);
    });
  };
  return (
    <div ref={intoView} className={styles.detail} role="alertdialog" aria-label={t("positions.close")}>
      <span>
        {t(isMaker ? "positions.kryptoBestaetigenMaker" : "positions.kryptoBestaetigen", {
          anteil: percentOf(position, size),
          menge: formatCryptoSize(size),
          seite: holdSide.toUpperCase(),
          hebel: leverage,
        })}
      </span>
      {fault && <span className={styles.fault}>{t(`cryptoTrade.err.${fault}`, { symbol })}</span>}
      <Button size="small" onClick={onDone}>
        {t("common.cancel")}
      </Button>
      <Button
        size="small"
        variant="danger"
        disabled={!order.ok}
        busy={isReading}
        onClick={({ detail }) => detail < 2 && close()}
      >
        {t("positions.kryptoAusfuehren")}
      </Button>
    </div>
  );
}

/** It stands under its row, which may be the last one in sight. */
const intoView = (question: HTMLElement | null) => question?.scrollIntoView({ block: "nearest" });
