import { ChartNotice } from "../../controls/ChartNotice";
import { useLasting } from "../../state/use-lasting";
import { useT } from "../../texts";

interface Props {
  afterMs: number;
  children: string;
}

/** A notice that appears only after some time, because the state that it describes usually ends quickly. */
export const LateNotice = ({ afterMs, children }: Props) =>
  useLasting(afterMs) && <ChartNotice tone="neutral">{children}</ChartNotice>;

/** Says that an overlay can't be drawn until the account's next prices show in which time zone its candles are. */
export function ClockNotice({ overlay }: { overlay: string }) {
  return <LateNotice afterMs={5000}>{useT()("chart.clockUnknown", { overlay })}</LateNotice>;
}
