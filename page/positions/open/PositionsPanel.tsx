import { memo, useEffect, useMemo, useState } from "react";
import {
  ChartPositionsFilterStore,
  filterVisibleConnections,
  type HiddenConnections,
  hiddenConnectionsForGroup,
} from "../../chart/positions-filter-store";
import { LinkGroupDot } from "../../controls/LinkGroupDot";
import type { LinkGroup } from "../../state/types";
import { LINK_GROUP_LABELS, SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { useT } from "../../texts";
import { Button, classes, EmptyState, Notice, Panel, PanelBody, PanelHeader } from "../../ui";
import { MtPositionsTable } from "./MtPositionsTable";
import styles from "./PositionsPanel.module.css";
import { PositionDesk } from "./position-desk";
import { formatPositionNumber } from "./position-rules";
import { POSITION_SECTIONS } from "./sections";
import { useMtPositions } from "./use-mt-positions";

/** Every open position, priced live, with what can be done to it. */
export function PositionsPanel({ panelId = "positions" }: { panelId?: string }) {
  const { rows, connected, loading } = useMtPositions(panelId);
  const [desk] = useState(() => new PositionDesk());
  useEffect(() => desk.open(), [desk]);
  const group = SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");
  const hidden = ChartPositionsFilterStore((state) => hiddenConnectionsForGroup(state, group));
  const visible = useMemo(
    () => filterVisibleConnections(rows, hidden, ({ connectionId }) => connectionId),
    [rows, hidden],
  );

  if (loading) return <EmptyState title="Lade Positionen …" />;
  const isEmpty = visible.length === 0;
  return (
    <Panel>
      <PanelHeader
        className={styles.header}
        title={connected ? "Verbunden" : isEmpty ? "Keine Bridge-Verbindung" : "Offline"}
        detail={
          !isEmpty && (
            <Summary count={visible.length} total={visible.reduce((sum, row) => sum + (row.profit ?? 0), 0)} />
          )
        }
        actions={<LinkGroupDot panelId={panelId} />}
      />
      <PanelBody className={styles.body}>
        {isEmpty ? <NoPositions hidden={hidden} group={group} /> : <MtPositionsTable rows={visible} desk={desk} />}
        <Sections versteckt={hidden} />
      </PanelBody>
      {/* Below the rows: above them it would push another row under the pointer. */}
      <ErrorBanner desk={desk} />
    </Panel>
  );
}

function Summary({ count, total }: { count: number; total: number }) {
  return (
    <>
      · {count} {count === 1 ? "Position" : "Positionen"} ·{" "}
      <b className={classes(styles.total, total >= 0 ? styles.gain : styles.loss)}>
        {total >= 0 && "+"}
        {formatPositionNumber(total)}
      </b>
    </>
  );
}

function ErrorBanner({ desk }: { desk: PositionDesk }) {
  const error = desk.state((state) => state.error);
  return error ? <Notice tone="danger">✗ {error}</Notice> : null;
}

function NoPositions({ hidden, group }: { hidden: HiddenConnections; group: LinkGroup }) {
  const t = useT();
  const n = Object.values(hidden).filter((isHidden) => isHidden === true).length;
  const ofGroup = group === "none" ? "" : ` (${LINK_GROUP_LABELS[group]})`;
  return (
    <EmptyState
      title={t("positions.empty")}
      hint={n > 0 && t("positions.gefiltertHinweis", { n }) + ofGroup}
      action={
        n > 0 && (
          <Button size="small" onClick={() => ChartPositionsFilterStore.getState().alleSichtbarGruppe(group)}>
            {t("positions.alleEinblenden")}
          </Button>
        )
      }
    />
  );
}

const Sections = memo(function Sections({ versteckt }: { versteckt: HiddenConnections }) {
  return POSITION_SECTIONS.map((Section, at) => <Section key={at} versteckt={versteckt} />);
});
