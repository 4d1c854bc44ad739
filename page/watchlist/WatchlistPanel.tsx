import { Plus } from "lucide-react";
import { useRef } from "react";
import { LinkGroupDot } from "../controls/LinkGroupDot";
import { useClosedMetaTraders } from "../controls/use-closed-metatraders";
import { noAccountText, useAccountsKnown } from "../state/accounts/accounts-known";
import { sendEvent } from "../state/window-events";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { useT } from "../texts";
import { Button, EmptyState, Panel, PanelBody, PanelHeader, usePlace } from "../ui";
import { useWatchlist } from "./use-watchlist";
import styles from "./Watchlist.module.css";
import { WatchlistTable } from "./WatchlistTable";

const openManager = () => sendEvent("brantel:open-symbol-manager");

/** Lists the user's favourites with their prices. A click on a row shows its symbol in the linked panels. */
export function WatchlistPanel({ panelId = "watchlist" }: { panelId?: string }) {
  const t = useT();
  const { rows, book, lacksAccount } = useWatchlist(panelId);
  const known = useAccountsKnown();
  const closed = useClosedMetaTraders();
  const group = SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");
  const body = useRef<HTMLDivElement>(null);
  usePlace(panelId, body);
  return (
    <Panel>
      <PanelHeader
        title={
          <Button size="small" icon={<Plus />} title={t("watchlist.openManagerHint")} onClick={openManager}>
            {t("watchlist.symbols")}
          </Button>
        }
        actions={<LinkGroupDot panelId={panelId} />}
      />
      {group === "none" && <p className={styles.hint}>{t("watchlist.unlinkedHint")}</p>}
      {lacksAccount && rows.length > 0 && (
        <p className={styles.hint}>
          {(known === "known" && closed) || t(noAccountText(known, "watchlist.noBrokerHint"))}
        </p>
      )}
      <PanelBody>
        <div ref={body} className={styles.place}>
          {rows.length > 0 ? (
            <WatchlistTable rows={rows} book={book} group={group} />
          ) : (
            <EmptyState
              title={t("watchlist.favoritesEmpty")}
              action={<Button onClick={openManager}>{t("watchlist.openManager")}</Button>}
            />
          )}
        </div>
      </PanelBody>
    </Panel>
  );
}
