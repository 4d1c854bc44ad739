import { useEffect, useMemo, useState } from "react";
import { useAccountName } from "../../state/accounts/account-name";
import { wholeSumOf } from "../../state/partial-list";
import type { CryptoPosition } from "../../state/server/crypto-types";
import type { Connection } from "../../state/types";
import { useT } from "../../texts";
import {
  Badge,
  Cut,
  classes,
  fittingColumns,
  formatProfit,
  gainClass,
  isCompactIn,
  Table,
  useButtonsWidth,
  usePlaceInSight,
  useRoom,
  useWindowSeen,
} from "../../ui";
import { RunLines } from "../crypto/maker/RunLines";
import { useExchangePositions } from "../crypto/panel/use-pair-data";
import { PositionsStatusHint } from "../crypto/positions/PositionsStatusHint";
import { allPositions } from "../crypto/positions/position-figures";
import { watchPositionValues } from "../crypto/positions/positions-feed";
import { useRiskGates } from "../crypto/risk/use-risk-gates";
import { AccountLine } from "./AccountLine";
import { CloseQuestion, type Share } from "./CloseQuestion";
import { HIDDEN_FIRST, positionColumns } from "./position-columns";
import styles from "./Section.module.css";

interface Props {
  panelId: string;
  exchange: string;
  connection: Connection;
}

const NONE: readonly CryptoPosition[] = [];

/** Shows the futures positions of one exchange account, and the money in the account. */
export function CryptoPositionsSection({ panelId, exchange, connection }: Props) {
  const t = useT();
  const label = useAccountName()(connection);
  const { reply, state } = useExchangePositions(exchange);
  const known = reply?.futures?.positions;
  const positions = known ?? NONE;
  const isSeen = [usePlaceInSight(panelId), useWindowSeen()].every(Boolean);
  const hasOpen = positions.length > 0;
  useEffect(() => (isSeen && hasOpen ? watchPositionValues(exchange) : undefined), [exchange, isSeen, hasOpen]);
  const all = allPositions(reply);
  const gates = useRiskGates({
    exchange,
    exchangeName: label,
    tier: connection.tier,
    remembers: "page",
  });

  /** The close that the user is asked to confirm. Only one question is open at a time, to avoid a mix-up. */
  const [asked, setAsked] = useState<{ position: string; share: Share } | null>(null);
  const [place, room] = useRoom();
  const [buttons, buttonsWidth] = useButtonsWidth();
  const longest = Math.max(0, ...positions.map(({ symbol }) => symbol.length));
  const columns = useMemo(() => {
    const onAsk = (position: CryptoPosition, share: Share) => setAsked({ position: rowKey(position), share });
    const all = positionColumns({ t, exchange, room, longest, buttons, buttonsWidth, onAsk });
    return fittingColumns(all, room.width, HIDDEN_FIRST);
  }, [t, exchange, room, longest, buttons, buttonsWidth]);
  const detail = (position: CryptoPosition) => (
    <>
      <RunLines exchange={exchange} position={position} />
      {asked?.position === rowKey(position) && (
        <CloseQuestion
          panelId={panelId}
          exchange={exchange}
          position={position}
          share={asked.share}
          gates={gates}
          onDone={() => setAsked(null)}
        />
      )}
    </>
  );

  return (
    <section className={classes(styles.section, state !== "live" && styles.old)} aria-label={label}>
      <header className={styles.heading}>
        <Summary label={label} positions={known} all={all} isLoading={reply === null && state === "loading"} />
        {reply?.konto && <AccountLine konto={reply.konto} positions={all} />}
        <span className={styles.hint} data-tooltip={t("positions.kryptoAktionenHint")}>
          <Cut>{t("positions.kryptoAktionen")}</Cut>
        </span>
      </header>
      <PositionsStatusHint exchange={exchange} />
      {known?.length === 0 && <p className={styles.note}>{t("positions.kryptoEmpty")}</p>}
      {reply?.futures?.isIncomplete && <p className={styles.note}>{t("positions.kryptoUnvollstaendig")}</p>}
      <div ref={place}>
        {positions.length > 0 && (
          <Table
            label={label}
            isInFlow
            isTight
            hasSmallText={isCompactIn(room)}
            columns={columns}
            rows={positions}
            rowKey={rowKey}
            detail={detail}
            // If the question were rendered anew, it would scroll the list back to itself.
            isKept={(position) => asked?.position === rowKey(position)}
          />
        )}
      </div>
      {gates.dialogs}
    </section>
  );
}

const rowKey = ({ symbol, holdSide, cTime }: CryptoPosition) => `${symbol} ${holdSide} ${cTime}`;

interface SummaryProps {
  label: string;
  /** Undefined while the open positions are unknown. */
  positions: typeof NONE | undefined;
  /** The same as `positions`, but undefined if some positions can't be read, because then their sum is unknown. */
  all: typeof NONE | undefined;
  isLoading: boolean;
}

function Summary({ label, positions, all, isLoading }: SummaryProps) {
  const t = useT();
  const total = all?.length ? wholeSumOf({ rows: all, missing: [] }, ({ unrealizedPL }) => unrealizedPL) : null;
  const count = positions
    ? `${positions.length} ${t(positions.length === 1 ? "positions.kryptoEine" : "positions.kryptoMehrere")}`
    : t("positions.unknown");
  return (
    <span className={styles.summary}>
      <Badge>{label}</Badge>
      <span>{isLoading ? t("positions.kryptoLaedt") : count}</span>
      {total !== null && (
        <span>
          · <b className={gainClass(total >= 0)}>{formatProfit(total)}</b> USDT
        </span>
      )}
    </span>
  );
}
