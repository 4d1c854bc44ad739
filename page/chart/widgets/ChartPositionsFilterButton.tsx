import { Layers } from "lucide-react";
import { useAccountName } from "../../state/accounts/account-name";
import { useConnections } from "../../state/accounts/broker-store";
import { LINK_GROUP_COLOURS, LINK_GROUP_LABELS } from "../../state/workspace/symbol-groups-store";
import { useT } from "../../texts";
import { Button, Checkbox, Popover } from "../../ui";
import type { ChartOverlayProps } from "../contract";
import {
  ChartPositionsFilterStore,
  countHiddenConnections,
  hiddenConnectionsForGroup,
  isConnectionVisible,
} from "../positions-filter-store";
import styles from "./Widgets.module.css";

/** Opens the choice of accounts whose positions are shown on the charts of a link group. */
export function ChartPositionsFilterButton({ group }: ChartOverlayProps) {
  const t = useT();
  const nameOf = useAccountName();
  const hidden = ChartPositionsFilterStore((state) => hiddenConnectionsForGroup(state, group));
  const { setSichtbarGruppe, alleSichtbarGruppe } = ChartPositionsFilterStore.getState();
  const accounts = useConnections().filter(({ state }) => state === "connected");
  if (accounts.length === 0) return null;

  const ids = accounts.map(({ id }) => id);
  const shown = ids.length - countHiddenConnections(hidden, ids);
  const isFiltered = shown < ids.length;
  const title = t("chartPositions.title");
  const scope = group !== "none" && t("chartPositions.gruppe", { farbe: LINK_GROUP_LABELS[group] });
  return (
    <Popover
      label={title}
      className={styles.menu}
      trigger={
        <Button
          variant="ghost"
          icon={<Layers />}
          pressed={isFiltered || undefined}
          title={scope ? `${title} — ${scope}` : title}
        >
          {t("chartPositions.button")}
          {isFiltered && ` ${shown}/${ids.length}`}
        </Button>
      }
    >
      {(close) => (
        <>
          <b>{title}</b>
          {scope && (
            <span className={styles.scope}>
              <i className={styles.dot} style={{ background: LINK_GROUP_COLOURS[group] }} /> {scope}
            </span>
          )}
          {accounts.map((account) => (
            <Checkbox
              key={account.id}
              label={`${nameOf(account)} · ${account.platform.toUpperCase()}`}
              checked={isConnectionVisible(hidden, account.id)}
              onChange={(visible) => setSichtbarGruppe(group, account.id, visible)}
            />
          ))}
          <Button
            disabled={Object.keys(hidden).length === 0}
            onClick={() => {
              alleSichtbarGruppe(group);
              close();
            }}
          >
            {t("chartPositions.all")}
          </Button>
          <span className={styles.note}>{t("chartPositions.hint")}</span>
        </>
      )}
    </Popover>
  );
}
