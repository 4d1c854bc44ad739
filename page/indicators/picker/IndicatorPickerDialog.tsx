import { Search } from "lucide-react";
import { useState } from "react";
import type { ChartDialogProps } from "../../chart/overlays";
import { IndicatorIcon } from "../../controls/toolbar-icons";
import { Button, Dialog, EmptyState, SearchField } from "../../ui";
import { useIndicators } from "../indicator-store";
import { IndicatorSettingsDialog } from "../settings/IndicatorSettingsDialog";
import { ActiveIndicators } from "./ActiveIndicators";
import { findIndicators, INDICATOR_CATEGORIES, type PickerCategory } from "./find-indicators";
import styles from "./IndicatorPicker.module.css";
import { IndicatorRow } from "./IndicatorRow";

/** The dialog in which the user adds indicators to a chart and edits them. The chart shows every change at once. */
export function IndicatorPickerDialog({
  panelId,
  open,
  onClose,
}: Pick<ChartDialogProps, "panelId" | "open" | "onClose">) {
  const [search, setSearch] = useState("");
  const [category, setCategory] = useState<PickerCategory>("all");
  const [editing, setEditing] = useState<string>();
  const instances = useIndicators(panelId);
  const shown = findIndicators(category, search);
  const endEditing = () => setEditing(undefined);
  return (
    <>
      <Dialog
        open={open}
        onClose={onClose}
        dismiss="anywhere"
        className={styles.dialog}
        icon={<IndicatorIcon />}
        title="Indikatoren"
        subtitle="Suche, kategorisiere, konfiguriere"
        closeLabel="Schliessen"
        footer={<ActiveIndicators panelId={panelId} instances={instances} onEdit={setEditing} />}
      >
        <div className={styles.columns}>
          <nav className={styles.filter}>
            <SearchField
              autoFocus
              hideLabel
              label="Suchen..."
              placeholder="Suchen..."
              value={search}
              onChange={setSearch}
            />
            {INDICATOR_CATEGORIES.map(({ id, label, count }) => (
              <Button
                key={id}
                variant="ghost"
                className={styles.category}
                pressed={id === category}
                onClick={() => setCategory(id)}
              >
                {label} <span className={styles.count}>{count}</span>
              </Button>
            ))}
          </nav>
          {shown.length === 0 ? (
            <EmptyState icon={<Search />} title="Keine Indikatoren gefunden" />
          ) : (
            // The key makes React create a new list after a change of the filter, so that it starts with the first match.
            <ul key={`${category} ${search}`} className={styles.list}>
              {shown.map((definition) => (
                <IndicatorRow
                  key={definition.id}
                  panelId={panelId}
                  definition={definition}
                  active={instances.filter(({ defId }) => defId === definition.id).length}
                  onExplanationEscape={onClose}
                />
              ))}
            </ul>
          )}
        </div>
      </Dialog>
      <IndicatorSettingsDialog
        panelId={panelId}
        open={open && editing !== undefined}
        subject={editing}
        onClose={endEditing}
        onExplanationEscape={endEditing}
        onAnchorPick={onClose}
      />
    </>
  );
}
