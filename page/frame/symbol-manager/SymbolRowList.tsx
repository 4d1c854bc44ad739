import { useVirtualizer } from "@tanstack/react-virtual";
import { ChevronRight, Star } from "lucide-react";
import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { storedNameOf } from "../../state/accounts/symbols/instrument";
import type { CatalogueSymbol } from "../../state/symbol-catalogue";
import { FAVORITE_SYMBOL_PATTERN, FavoritesStore } from "../../state/workspace/favorites-store";
import { useT } from "../../texts";
import { Button, classes, IconButton } from "../../ui";
import styles from "./SymbolManager.module.css";
import type { SymbolRow } from "./symbol-manager";

export interface SymbolRowListProps {
  rows: readonly SymbolRow[];
  /** Identifies the list and the search text. When this id changes, the list scrolls to the top. */
  listId: string;
  onToggle: (category: string) => void;
  onOpen: (symbol: string) => void;
}

/** Renders only the visible rows, because a list can have thousands. */
export function SymbolRowList({ rows, listId, onToggle, onOpen }: SymbolRowListProps) {
  const scroller = useRef<HTMLDivElement>(null);
  // Read the height only once. Reading it for each of thousands of rows would delay every key press.
  const [height] = useState(rowHeight);
  const lines = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => height,
    getItemKey: (index) => rows[index]?.key ?? index,
    overscan: 8,
  });
  useLayoutEffect(() => {
    scroller.current?.scrollTo(0, 0);
  }, [listId]);
  const favourites = FavoritesStore((state) => state.symbols);
  const starred = useMemo(() => new Set(favourites.map((name) => name.toUpperCase())), [favourites]);
  return (
    <div ref={scroller} className={styles.list}>
      <div style={{ height: lines.getTotalSize() }}>
        {lines.getVirtualItems().map(({ key, index, start }) => {
          const row = rows[index] as SymbolRow;
          return (
            <div key={key} className={styles.line} style={{ transform: `translateY(${start}px)` }}>
              {row.kind === "symbol" ? (
                <SymbolLine
                  symbol={row.symbol}
                  starred={starred.has(storedNameOf(row.symbol.name).toUpperCase())}
                  onOpen={onOpen}
                />
              ) : row.kind === "sub" ? (
                <div className={styles.sub}>
                  {row.name} ({row.count})
                </div>
              ) : (
                <button
                  type="button"
                  className={styles.category}
                  aria-expanded={row.open}
                  onClick={() => onToggle(row.name)}
                >
                  <ChevronRight className={classes(row.open && styles.turned)} />
                  {row.name} <span className={styles.count}>({row.count})</span>
                </button>
              )}
            </div>
          );
        })}
      </div>
    </div>
  );
}

interface SymbolLineProps {
  symbol: CatalogueSymbol;
  starred: boolean;
  onOpen: (symbol: string) => void;
}

function SymbolLine({ symbol: { name, description, spread }, starred, onOpen }: SymbolLineProps) {
  const t = useT();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button at the end of the row does the same
    <div className={styles.symbol} data-tooltip={t("symbolManager.doubleClickHint")} onDoubleClick={() => onOpen(name)}>
      <IconButton
        size="small"
        label={t(starred ? "symbolManager.unstar" : "symbolManager.star")}
        icon={<Star className={classes(starred && styles.starred)} />}
        disabled={!FAVORITE_SYMBOL_PATTERN.test(storedNameOf(name))}
        onClick={() => FavoritesStore.getState().toggle(name)}
        onDoubleClick={(event) => event.stopPropagation()}
      />
      <span className={styles.name}>{name}</span>
      <span className={styles.description}>{description}</span>
      <span className={styles.spread}>{spread !== undefined && spread > 0 && `${spread}p`}</span>
      <Button size="small" variant="ghost" onClick={() => onOpen(name)}>
        {t("symbolManager.open")}
      </Button>
    </div>
  );
}

/** Returns the height of a row in px. The styles use the same height: 24 px at the default text size. */
const rowHeight = () => (24 / 13) * Number.parseFloat(getComputedStyle(document.documentElement).fontSize || "13");
