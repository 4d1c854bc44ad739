import { ChartNotice } from "../../../controls/ChartNotice";
import { useLasting } from "../../../state/use-lasting";
import { useT } from "../../../texts";
import type { OrdersFault } from "./spot-orders";

const NORMAL_LOAD_MS = 1000;

/** Shows at the top of the chart why the order lines are outdated, or that the orders are still loading. */
export function OrdersHint({ fault }: { fault: OrdersFault | null }) {
  const t = useT();
  const isLate = useLasting(NORMAL_LOAD_MS);
  if (!fault && !isLate) return null;
  const reason = fault && t(`cryptoLevelLines.abrufGrund.${fault}`);
  return (
    <ChartNotice tone={fault ? "warning" : "neutral"}>
      {reason ? t("cryptoLevelLines.ordersUnavailable", { reason }) : t("cryptoLevelLines.ordersLoading")}
    </ChartNotice>
  );
}
