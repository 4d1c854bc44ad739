import { memo, useMemo, useState } from "react";
import {
  ChartPositionsFilterStore,
  filterVisibleConnections,
  type HiddenConnections,
  hiddenConnectionsForGroup,
  isConnectionVisible,
} from "../../chart/positions-filter-store";
import { LinkGroupDot } from "../../controls/LinkGroupDot";
import { failedLine, SafetyNet } from "../../controls/SafetyNet";
import { nameOfAccount } from "../../state/accounts/account-name";
import { useAccountNews } from "../../state/accounts/account-news";
import { ServerAccountsStore } from "../../state/accounts/accounts-known";
import { useBrokerNames } from "../../state/accounts/broker-names-store";
import { useConnections } from "../../state/accounts/broker-store";
import type { MtPosition } from "../../state/accounts/mt-position";
import { type SilentAccounts, silentAccounts } from "../../state/accounts/silent-accounts";
import type { LinkGroup } from "../../state/types";
import { LINK_GROUP_LABELS, SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { useT } from "../../texts";
import { exchangeAccounts } from "../../trading/crypto/exchange-accounts";
import { Button, EmptyState, LoadingState, Panel, PanelBody, PanelHeader, ToastsOf, useLoaded } from "../../ui";
import { lastSeen } from "./AccountHeading";
import { linesByAccount } from "./account-lines";
import { MtPositionsTable } from "./MtPositionsTable";
import styles from "./PositionsPanel.module.css";
import { ProfitSums } from "./ProfitSums";
import { PositionDesk } from "./position-desk";
import { type PositionSection, type PositionSectionProps, usePositionSections } from "./sections";
import { useMtPositions } from "./use-mt-positions";

/** Shows all open positions with live prices, and buttons to close them or move their stops. */
export function PositionsPanel({ panelId = "positions" }: { panelId?: string }) {
  const t = useT();
  const { rows, connected, loading } = useMtPositions(panelId);
  const [desk] = useState(() => new PositionDesk(panelId));
  const group = SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");
  const hidden = ChartPositionsFilterStore((state) => hiddenConnectionsForGroup(state, group));
  const visible = useMemo(
    () => filterVisibleConnections(rows, hidden, ({ connectionId }) => connectionId),
    [rows, hidden],
  );

  const silent = useSilentAccounts(hidden);
  const { known } = ServerAccountsStore();
  const connections = useConnections();
  const hasExchanges = exchangeAccounts(connections, hidden).shown.length > 0;
  const hasOthers = connections.filter(({ enabled }) => enabled !== false).length > 1;
  const nameOf = (id: string) => nameOfAccount(id, rows.find((row) => row.connectionId === id)?.broker ?? id);

  if (loading) return <LoadingState title="Lade Positionen …" />;
  const isEmpty = visible.length === 0;
  const accounts = [...new Set(rows.map(({ connectionId }) => connectionId))];
  const hiddenAccounts = accounts.filter((id) => !isConnectionVisible(hidden, id));
  return (
    <Panel className={styles.panel}>
      <PanelHeader
        className={styles.header}
        title={connected ? "Verbunden" : isEmpty ? "Keine Bridge-Verbindung" : "Offline"}
        detail={
          <>
            {!isEmpty && <Summary rows={visible} hidden={hiddenAccounts} silent={silent} nameOf={nameOf} />}
            {known === "silent" && <span className={styles.missing}> · {t("positions.serverMissing")}</span>}
          </>
        }
        actions={<LinkGroupDot panelId={panelId} />}
      />
      <PanelBody className={styles.body}>
        {isEmpty ? (
          <NoPositions
            isUnknown={known !== "known"}
            hasExchanges={hasExchanges}
            hidden={hidden}
            group={group}
            silent={silent}
            nameOf={nameOf}
          />
        ) : (
          <MtPositionsTable lines={linesByAccount(visible, silent, nameOf, hasOthers)} silent={silent} desk={desk} />
        )}
        <Sections panelId={panelId} versteckt={hidden} />
      </PanelBody>
      {/* Show messages below the rows, because a message above the rows would push another row under the pointer. */}
      <ToastsOf place={panelId} closeLabel={t("common.close")} className={styles.messages} />
    </Panel>
  );
}

/** Returns the accounts in this panel whose positions are outdated or unknown. */
function useSilentAccounts(hidden: HiddenConnections): SilentAccounts {
  const positions = useAccountNews((news) => news.positions);
  const now = useAccountNews((news) => news.now);
  const connections = useConnections();
  useBrokerNames();
  return useMemo(() => {
    const silent = silentAccounts({ positions, now }, connections);
    return new Map(filterVisibleConnections([...silent], hidden, ([id]) => id));
  }, [positions, now, connections, hidden]);
}

interface SummaryProps extends Pick<NoPositionsProps, "silent" | "nameOf"> {
  rows: readonly MtPosition[];
  /** The ids of accounts whose positions the user has hidden here. The sum lacks these positions. */
  hidden: readonly string[];
}

function Summary({ rows, hidden, silent, nameOf }: SummaryProps) {
  const old = rows.filter(({ connectionId }) => silent.has(connectionId));
  const withoutRows = [...silent.keys()].filter((id) => !old.some(({ connectionId }) => connectionId === id));
  return (
    <>
      · {rows.length} {rows.length === 1 ? "Position" : "Positionen"} ·{" "}
      <ProfitSums rows={rows} missing={[...withoutRows, ...hidden].map(nameOf)} old={old} />
    </>
  );
}

interface NoPositionsProps {
  /** True if there may be positions in accounts that the server hasn't reported. */
  isUnknown: boolean;
  /** True if there may be positions at an exchange, which are shown in a section of their own. */
  hasExchanges: boolean;
  hidden: HiddenConnections;
  group: LinkGroup;
  silent: SilentAccounts;
  nameOf: (id: string) => string;
}

/**
 * Says that there are no positions, but only if every account has confirmed it. If the user has exchange accounts, the
 * sections of the exchanges say it instead.
 */
function NoPositions({ isUnknown, hasExchanges, hidden, group, silent, nameOf }: NoPositionsProps) {
  const t = useT();
  const n = Object.values(hidden).filter((isHidden) => isHidden === true).length;
  const ofGroup = group === "none" ? "" : ` (${LINK_GROUP_LABELS[group]})`;
  const filtered = n > 0 && t("positions.gefiltertHinweis", { n }) + ofGroup;
  if (hasExchanges && silent.size === 0 && !filtered) return null;
  const known = hasExchanges ? filtered : t("positions.empty");
  const title = silent.size > 0 || isUnknown ? t("positions.unknown") : known;
  const state = (
    <EmptyState
      title={title}
      hint={
        <>
          {[...silent].map(([id, age]) => (
            <div key={id}>
              {nameOf(id)}: {lastSeen(t, age)}
            </div>
          ))}
          {title !== filtered && filtered}
        </>
      }
      action={
        n > 0 && (
          <Button size="small" onClick={() => ChartPositionsFilterStore.getState().alleSichtbarGruppe(group)}>
            {t("positions.alleEinblenden")}
          </Button>
        )
      }
    />
  );
  // Without this element, the text would fill the panel, and the positions at the exchanges would be out of view below.
  return hasExchanges ? <div>{state}</div> : state;
}

const Sections = memo(function Sections(props: PositionSectionProps) {
  return usePositionSections().map((section) => (
    <SafetyNet key={section.id} fallback={failedLine}>
      <LoadedSection load={section.load} {...props} />
    </SafetyNet>
  ));
});

function LoadedSection({ load, ...props }: PositionSectionProps & Pick<PositionSection, "load">) {
  const Section = useLoaded(load);
  return Section && <Section {...props} />;
}
