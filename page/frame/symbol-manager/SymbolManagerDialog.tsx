import { useEffect, useMemo, useState } from "react";
import { showInGroup } from "../../chart/open-charts";
import { useAccountName } from "../../state/accounts/account-name";
import { useActiveBroker, useConnections } from "../../state/accounts/broker-store";
import { bindingForConnection } from "../../state/accounts/connection-rules";
import { SymbolListsStore } from "../../state/accounts/symbols/symbol-lists";
import { SYMBOL_CATALOGUE } from "../../state/symbol-catalogue";
import type { Connection } from "../../state/types";
import { type Lookup, useT } from "../../texts";
import { Dialog, EmptyState, SearchField, Spinner, Tabs } from "../../ui";
import styles from "./SymbolManager.module.css";
import { SymbolRowList } from "./SymbolRowList";
import {
  catalogueEntryFromBridgeSymbol,
  connectionTabs,
  MARKET_TAB_ID,
  symbolLoadErrorText,
  symbolRows,
} from "./symbol-manager";
import { type TabSymbols, useTabSymbols } from "./use-tab-symbols";

export interface SymbolManagerDialogProps {
  open: boolean;
  onClose: () => void;
}

/**
 * Lists the symbols of each account, and the well-known symbols that the program itself contains. The user can search
 * them, mark favourites and open a symbol.
 */
export function SymbolManagerDialog({ open, onClose }: SymbolManagerDialogProps) {
  const t = useT();
  const [search, setSearch] = useState("");
  const [openCategories, setOpenCategories] = useState<ReadonlySet<string>>(new Set());
  const toggle = (category: string) => {
    const next = new Set(openCategories);
    if (!next.delete(category)) next.add(category);
    setOpenCategories(next);
  };
  return (
    <Dialog
      open={open}
      onClose={onClose}
      title={t("symbolManager.title")}
      closeLabel={t("symbolManager.close")}
      dismiss="anywhere"
      size="large"
      className={styles.dialog}
    >
      <Browser {...{ search, setSearch, openCategories, toggle, onClose }} />
    </Dialog>
  );
}

interface BrowserProps {
  search: string;
  setSearch: (search: string) => void;
  openCategories: ReadonlySet<string>;
  toggle: (category: string) => void;
  onClose: () => void;
}

/** Mounted only while the dialog is open, so that a closed dialog computes no rows. */
function Browser({ search, setSearch, openCategories, toggle, onClose }: BrowserProps) {
  const t = useT();
  const nameOf = useAccountName();
  const active = useActiveBroker();
  const tabs = connectionTabs(useConnections(), active);
  const [chosen, choose] = useState<string>(active?.id ?? tabs[0]?.id ?? MARKET_TAB_ID);
  // Show the tab of the active account when another account becomes active. Don't react to changes of `tabs`, because
  // that would undo the user's choice.
  useEffect(() => choose(active?.id ?? tabs[0]?.id ?? MARKET_TAB_ID), [active]);

  const connection = tabs.find(({ id }) => id === chosen);
  const symbolsOf = useTabSymbols(connection?.id ?? null);
  const list = connection ? symbolsOf(connection.id) : null;
  const isCut = SymbolListsStore(({ lists }) => lists.get(connection?.id ?? "")?.truncated);
  const brokerSymbols = list?.symbols;
  const symbols = useMemo(
    () => brokerSymbols?.map(catalogueEntryFromBridgeSymbol) ?? SYMBOL_CATALOGUE,
    [brokerSymbols],
  );
  const rows = useMemo(() => symbolRows(symbols, search, openCategories), [symbols, search, openCategories]);

  const label = (account: Connection) => {
    const count = symbolsOf(account.id).symbols.length;
    return nameOf(account) + (count > 0 ? ` (${count})` : "");
  };
  return (
    <div className={styles.browser}>
      {tabs.length > 0 && (
        <Tabs
          label={t("symbolManager.title")}
          value={connection?.id ?? MARKET_TAB_ID}
          onChange={choose}
          tabs={[
            ...tabs.map((tab) => ({ value: tab.id, label: label(tab) })),
            { value: MARKET_TAB_ID, label: t("symbolManager.marketTab") },
          ]}
        />
      )}
      <SearchField
        label={t("symbolManager.searchPlaceholder")}
        hideLabel
        placeholder={t("symbolManager.searchPlaceholder")}
        hint={t("symbolManager.hint")}
        value={search}
        onChange={setSearch}
        autoFocus
      />
      {list && list.symbols.length === 0 ? (
        <NoSymbols t={t} list={list} />
      ) : rows.length === 0 ? (
        <EmptyState title={t(isCut ? "symbolPicker.incomplete" : "symbolManager.noMatch")} />
      ) : (
        <SymbolRowList
          listId={`${connection?.id}\n${search}`}
          rows={rows}
          onToggle={toggle}
          onOpen={(name) => {
            // Use the blue group, because the main chart belongs to this group.
            showInGroup(name, "blue", connection ? bindingForConnection(connection) : null);
            onClose();
          }}
        />
      )}
    </div>
  );
}

function NoSymbols({ t, list }: { t: Lookup; list: TabSymbols }) {
  if (list.loading) return <EmptyState icon={<Spinner />} title={t("symbolManager.brokerLoading")} />;
  return (
    <EmptyState
      title={t("symbolManager.brokerEmpty")}
      hint={list.error ? symbolLoadErrorText(t, list.error) : undefined}
    />
  );
}
