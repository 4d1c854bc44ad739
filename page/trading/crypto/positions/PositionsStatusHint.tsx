import { useEffect, useState } from "react";
import { useAccountName } from "../../../state/accounts/account-name";
import { useLasting } from "../../../state/use-lasting";
import { useToday } from "../../../state/use-now";
import { steadyNow } from "../../../state/when";
import { useT } from "../../../texts";
import { formatClockTime } from "../../../texts/times";
import { accountOf } from "../sending/exchange-commands";
import styles from "./PositionsStatusHint.module.css";
import { type PositionsFeedState, type PositionsFeedStatus, subscribePositionsFeedStatus } from "./positions-feed";

/** How long a state must last before the hint appears, in ms. Most of these states end after a moment. */
export const POSITIONS_HINT_DELAYS = { loading: 20_000, stale: 20_000, unavailable: 5000 } as const;

interface Props {
  exchange: string;
  verzoegerung?: Readonly<Record<Exclude<PositionsFeedState, "live">, number>>;
}

/** Shows a hint if the positions on the screen may be outdated or missing. */
export function PositionsStatusHint({ exchange, verzoegerung = POSITIONS_HINT_DELAYS }: Props) {
  const [status, setStatus] = useState<PositionsFeedStatus | null>(null);
  useEffect(() => subscribePositionsFeedStatus(setStatus, exchange), [exchange]);
  if (!status || status.state === "live") return null;
  const { state } = status;
  return (
    <LateHint
      key={`${exchange} ${state} ${status.since}`}
      exchange={exchange}
      status={status}
      delay={verzoegerung[state]}
    />
  );
}

function LateHint({ exchange, status, delay }: { exchange: string; status: PositionsFeedStatus; delay: number }) {
  const t = useT();
  const today = useToday();
  const nameOf = useAccountName();
  // The delay begins when the feed changes to this state, not when the panel is rendered. So if the user restores a
  // minimised panel during a long failure, the panel shows the hint at once.
  const [rest] = useState(() => delay - (steadyNow() - status.since));
  if (!useLasting(rest)) return null;
  const { state, lastSuccessAt } = status;
  return (
    <div role="status" className={styles.hint}>
      {t(`positionStatus.${state}`, { exchange: nameOf({ id: accountOf(exchange), broker: exchange }) })}
      {state === "stale" && lastSuccessAt !== null && (
        <> {t("positionStatus.lastSuccess", { time: formatClockTime(lastSuccessAt, today) })}</>
      )}
    </div>
  );
}
