import { ChevronDown } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useAccountName } from "../state/accounts/account-name";
import { noAccountText, useAccountsKnown } from "../state/accounts/accounts-known";
import {
  fillSymbolLists,
  filterPickerSymbols,
  findPickerSymbol,
  type PickerGroup,
  pickerQuery,
  pickOf,
  type SymbolPick,
} from "../state/accounts/symbols/picker-symbols";
import { SymbolListsStore } from "../state/accounts/symbols/symbol-lists";
import type { BrokerSymbol, Connection } from "../state/types";
import { useT } from "../texts";
import { classes, Popover, TextField } from "../ui";
import styles from "./SymbolPicker.module.css";

export interface SymbolPickerProps {
  value: string;
  /** The account that the user trades with. Its symbols come first, and Enter chooses one of them if possible. */
  accountId: string | null;
  onSelect: (pick: SymbolPick) => void;
  /** Called with the typed name in upper case, even if no list contains it. */
  onSelectFree?: (symbol: string) => void;
  allowFreeText?: boolean;
  className?: string;
}

/** Lets the user choose a symbol and its account, from the lists of all connected accounts and exchanges. */
export function SymbolPicker(props: SymbolPickerProps) {
  const { value, accountId, onSelect, onSelectFree, allowFreeText = true, className } = props;
  const t = useT();
  const [open, setOpen] = useState(false);
  const [search, setSearch] = useState("");
  const { connections, lists, loading } = useSymbolLists(open);
  const known = useAccountsKnown();
  const query = pickerQuery(search);

  const done = () => {
    setOpen(false);
    setSearch("");
  };
  const pick = (symbol: SymbolPick) => {
    onSelect(symbol);
    done();
  };
  const takeTyped = () => {
    if (query && !allowFreeText) {
      const found = findPickerSymbol(connections, lists, query, accountId);
      if (found) pick(found);
      return;
    }
    if (query) onSelectFree?.(query);
    done();
  };

  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label={t("symbolPicker.choose")}
      className={styles.popover}
      trigger={
        <button type="button" className={classes(styles.trigger, className)}>
          <span className={styles.value}>{value || t("symbolPicker.choose")}</span>
          <ChevronDown className={classes(styles.chevron, open && styles.turned)} />
        </button>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only moves the focus between the controls inside */}
      <div className={styles.picker} onKeyDown={moveFocus}>
        <TextField
          hideLabel
          label={t("symbolPicker.searchPlaceholder")}
          placeholder={t("symbolPicker.searchPlaceholder")}
          value={search}
          onChange={setSearch}
          onKeyDown={(event) => event.key === "Enter" && takeTyped()}
        />
        {/* The key makes React create a new list for each search text, so that it starts with the first match. */}
        <div key={query} className={styles.list}>
          {query && allowFreeText && (
            <button type="button" className={styles.row} onClick={takeTyped}>
              <span className={styles.description}>{t("symbolPicker.useAsIs")}</span>
              <span className={styles.name}>{query}</span>
            </button>
          )}
          {connections.length === 0 && (
            <p className={styles.note}>
              {t(loading ? "symbolPicker.loading" : noAccountText(known, "symbolPicker.noBroker"))}
            </p>
          )}
          {filterPickerSymbols(connections, lists, query, accountId).map((group) => (
            <Group
              key={group.connection.id}
              {...group}
              headed={connections.length > 1}
              loading={loading && !lists.has(group.connection.id)}
              onPick={(symbol) => pick(pickOf(group.connection, symbol))}
            />
          ))}
        </div>
      </div>
    </Popover>
  );
}

interface GroupProps extends PickerGroup {
  headed: boolean;
  loading: boolean;
  onPick: (symbol: BrokerSymbol) => void;
}

function Group({ connection, rows, cut, headed, loading, onPick }: GroupProps) {
  const t = useT();
  const name = useAccountName()(connection);
  const isCut = SymbolListsStore(({ lists }) => lists.get(connection.id)?.truncated);
  return (
    <section aria-label={name}>
      {headed && (
        <h3 className={styles.heading}>
          {name} <span className={styles.platform}>{connection.platform.toUpperCase()}</span>
        </h3>
      )}
      {rows.map((symbol) => (
        <button key={symbol.name} type="button" className={styles.row} onClick={() => onPick(symbol)}>
          <span className={styles.name}>{symbol.name}</span>
          {symbol.description && symbol.description !== symbol.name && (
            <span className={styles.description}>{symbol.description}</span>
          )}
          {symbol.spread > 0 && <span className={styles.spread}>{symbol.spread}p</span>}
        </button>
      ))}
      {rows.length === 0 && (
        <p className={styles.note}>{t(`symbolPicker.${loading ? "loading" : isCut ? "incomplete" : "noMatch"}`)}</p>
      )}
      {cut && <p className={styles.note}>{t("symbolPicker.refineHint")}</p>}
    </section>
  );
}

/** Moves the focus between the search field and the rows with the arrow keys. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
  if (step === 0) return;
  event.preventDefault();
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>("input, button")];
  stops[stops.indexOf(document.activeElement as HTMLElement) + step]?.focus();
}

function useSymbolLists(open: boolean) {
  // The lists contain thousands of symbols, so they are changed in place, and kept while the component is mounted.
  const lists = useRef(new Map<string, readonly BrokerSymbol[]>()).current;
  const [found, setFound] = useState<{ connections: readonly Connection[] }>({ connections: [] });
  const [loading, setLoading] = useState(false);
  useEffect(() => {
    if (!open) return;
    let current = true;
    setLoading(true);
    void fillSymbolLists(
      lists,
      () => current,
      (connections) => setFound({ connections }),
    ).then(() => current && setLoading(false));
    return () => {
      current = false;
      setLoading(false);
    };
  }, [open, lists]);
  return { connections: found.connections, lists, loading };
}
