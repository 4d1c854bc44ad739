import { ChartNotice } from "../../controls/ChartNotice";
import { useLasting } from "../../state/use-lasting";
import { useT } from "../../texts";

interface Props {
  /** From when it stands there until it is seen. */
  afterMs: number;
  children: string;
}

/** For what is mostly over before it need be said. Until then it takes no room from the others. */
export const LateNotice = ({ afterMs, children }: Props) =>
  useLasting(afterMs) && <ChartNotice tone="neutral">{children}</ChartNotice>;

/** An account tells its clock with its first prices, and a closed market has none. */
export function ClockNotice({ overlay }: { overlay: string }) {
  return <LateNotice afterMs={5000}>{useT()("chart.clockUnknown", { overlay })}</LateNotice>;
}
