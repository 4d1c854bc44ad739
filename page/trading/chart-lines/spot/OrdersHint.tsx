import { useContext } from "react";
import { createPortal } from "react-dom";
import { ChartNoticeContext } from "../../../controls/chart-notice-context";
import { useLasting } from "../../../state/use-lasting";
import { useT } from "../../../texts";
import { Notice } from "../../../ui";
import type { OrdersFault } from "./spot-orders";

const NORMAL_LOAD_MS = 1000;

/** Shows at the top of the chart why the order lines are outdated, or that the orders are still loading. */
export function OrdersHint({ fault }: { fault: OrdersFault | null }) {
  const t = useT();
  const notices = useContext(ChartNoticeContext);
  const isLate = useLasting(NORMAL_LOAD_MS);
  if (!notices || (!fault && !isLate)) return null;
  const reason = fault && t(`cryptoLevelLines.abrufGrund.${fault}`);
  return createPortal(
    <Notice tone={fault ? "warning" : "neutral"}>
      {reason ? t("cryptoLevelLines.ordersUnavailable", { reason }) : t("cryptoLevelLines.ordersLoading")}
    </Notice>,
    notices,
  );
}
