import { useEffect, useState } from "react";
import type { ChartDialogProps } from "../../chart/overlays";
import { useT } from "../../texts";
import { Badge, Button, MovableDialog, Section, Select } from "../../ui";
import { findIndicatorDef, type IndicatorDefinition } from "../catalogue";
import { ExplanationButton } from "../explanations/ExplanationButton";
import { type IndicatorInstance, IndicatorStore, useIndicators } from "../indicator-store";
import { VwapAnchorPickStore } from "../vwap-anchor-pick";
import { AnchorRow, canPickAnchor } from "./AnchorRow";
import styles from "./IndicatorSettings.module.css";
import { editInstance } from "./instance-edit";
import { ParamField } from "./ParamField";
import { SlotStyle } from "./SlotStyle";

type Props = Pick<ChartDialogProps, "panelId" | "open" | "subject" | "onClose"> & {
  /** Called when the user closes the indicator's help text with Escape, for example to close this dialog, too. */
  onExplanationEscape?: () => void;
  /**
   * Called when the user starts to pick a candle on the chart. This dialog has already closed itself. The callback must
   * close all other dialogs that cover the chart.
   */
  onAnchorPick?: () => void;
};

/** Shows the settings of the indicator with the id `subject`. Shows nothing if the indicator isn't on the chart. */
export function IndicatorSettingsDialog({ open, subject, ...dialog }: Props) {
  const instance = useIndicators(dialog.panelId).find(({ id }) => id === subject);
  const definition = instance && findIndicatorDef(instance.defId);
  return open && definition ? (
    <Settings key={instance.id} instance={instance} definition={definition} {...dialog} />
  ) : null;
}

interface SettingsProps extends Omit<Props, "open" | "subject"> {
  instance: IndicatorInstance;
  definition: IndicatorDefinition;
}

function Settings({ panelId, instance, definition, onClose, onExplanationEscape, onAnchorPick }: SettingsProps) {
  const t = useT();
  const { id, label, shortName, params, slots, target } = definition;
  const [edit] = useState(() => editInstance(panelId, instance));
  // The values as the user typed them. The chart gets valid values instead.
  const [look, setLook] = useState(edit.before);
  const change = (next: typeof look) => {
    setLook(next);
    edit.show(next);
  };
  const setParams = (changed: typeof look.params) => change({ ...look, params: { ...look.params, ...changed } });

  useEffect(() => {
    window.addEventListener("pagehide", edit.undo);
    return () => {
      window.removeEventListener("pagehide", edit.undo);
      edit.undo();
    };
  }, [edit]);

  const confirm = () => {
    edit.keep(look);
    onClose();
  };
  const pickAnchor = () => {
    edit.keep({ ...look, params: { ...look.params, anker: "manuell" } });
    VwapAnchorPickStore.getState().starten({ panelId, instanceId: instance.id });
    onClose();
    onAnchorPick?.();
  };
  const remove = () => {
    IndicatorStore.getState().remove(panelId, instance.id);
    onClose();
  };

  return (
    <MovableDialog
      open
      onClose={onClose}
      dismiss="anywhere"
      positionId="indikator"
      dragHint={t("fenster.ziehenHint")}
      className={styles.dialog}
      icon={<Badge>{shortName.slice(0, 3)}</Badge>}
      title={label}
      titleButton={<ExplanationButton defId={id} onEscape={onExplanationEscape} />}
      subtitle="Einstellungen"
      closeLabel="Schliessen"
      footer={
        <>
          <Button className={styles.remove} title={t("chart.indEntfernen")} onClick={remove}>
            Entfernen
          </Button>
          <Button title={t("indicators.abbrechenHinweis")} onClick={onClose}>
            Abbrechen
          </Button>
          <Button variant="primary" title={t("indicators.uebernehmenHinweis")} onClick={confirm}>
            Uebernehmen
          </Button>
        </>
      }
    >
      {params.length > 0 && (
        <Section title="Parameter" className={styles.rows}>
          {params.map((param) => (
            <ParamField
              key={param.key}
              param={param}
              value={look.params[param.key]}
              onChange={(value) => setParams({ [param.key]: value })}
            />
          ))}
          {canPickAnchor(id, look.params) && <AnchorRow time={look.params.ankerZeit} onPick={pickAnchor} />}
        </Section>
      )}
      {target === "subpane" && (
        <Section title={t("indicators.fenster")} className={styles.rows}>
          <Select
            layout="inline"
            label={t("indicators.fensterFrage")}
            title={t("indicators.fensterHinweis")}
            value={look.params.fenster === "gemeinsam" ? "gemeinsam" : "eigen"}
            onChange={(fenster) => setParams({ fenster })}
            options={[
              { value: "eigen", label: t("indicators.fensterEigen") },
              { value: "gemeinsam", label: t("indicators.fensterGemeinsam") },
            ]}
          />
        </Section>
      )}
      <Section title="Stil" className={styles.rows}>
        {slots.map((slot) => (
          <SlotStyle
            key={slot.key}
            slot={slot}
            color={look.colors[slot.key]}
            width={look.widths[slot.key]}
            onColor={(color) => change({ ...look, colors: { ...look.colors, [slot.key]: color } })}
            onWidth={(width) => change({ ...look, widths: { ...look.widths, [slot.key]: width } })}
          />
        ))}
      </Section>
    </MovableDialog>
  );
}
