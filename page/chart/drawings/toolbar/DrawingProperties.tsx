import { X } from "lucide-react";
import { type ReactNode, type RefObject, useId } from "react";
import { Checkbox, ColorField, IconButton, RangeField, Segmented, Select } from "../../../ui";
import type { Drawing, StyledDrawing } from "../drawing";
import { RECTANGLE_FILL_OPACITY } from "../renderers/rectangle";
import styles from "./DrawingToolbar.module.css";
import { FibLevels } from "./FibLevels";
import { usePanelPlace } from "./use-panel-place";

interface Props {
  drawing: StyledDrawing;
  /** The element below which the panel opens. */
  below: RefObject<HTMLElement | null>;
  onChange: (patch: Partial<Drawing>) => void;
  onClose: () => void;
}

const WIDTHS = [1, 2, 3, 4, 5].map((px) => ({ value: px, label: `${px}px` }));
const LINE_STYLES = [
  { value: "solid", label: "Solid", dash: undefined },
  { value: "dashed", label: "Dashed", dash: "5 4" },
  { value: "dotted", label: "Dotted", dash: "1.5 3" },
] as const;

export function DrawingProperties({ drawing, below, onChange, onClose }: Props) {
  const { type, color, width = 2, lineStyle = "solid", opacity = 1 } = drawing;
  const { panel, head } = usePanelPlace(below);
  const title = useId();
  return (
    <section ref={panel} aria-labelledby={title} className={styles.properties}>
      <header className={styles.head} {...head}>
        <span id={title}>Eigenschaften</span>
        <IconButton label="Schliessen" icon={<X />} onClick={onClose} />
      </header>
      <div className={styles.body}>
        <PropertiesSection title="Allgemein">
          <ColorField label="Farbe" value={color} onChange={(next) => onChange({ color: next })} />
          <Select
            label="Linienstärke"
            layout="inline"
            value={width}
            options={WIDTHS}
            onChange={(next) => onChange({ width: next })}
          />
          <div className={styles.row}>
            Linienart
            <Segmented
              label="Linienart"
              value={lineStyle}
              onChange={(next) => onChange({ lineStyle: next })}
              options={LINE_STYLES.map(({ value, label, dash }) => ({
                value,
                label: "",
                hint: label,
                icon: <LineSample name={label} dash={dash} />,
              }))}
            />
          </div>
          <Transparency value={opacity} onChange={(next) => onChange({ opacity: next })} />
        </PropertiesSection>
        {type === "trendline" && (
          <PropertiesSection title="Linie verlängern">
            <Checkbox
              label="Nach links"
              checked={drawing.extendLeft ?? false}
              onChange={(extendLeft) => onChange({ extendLeft })}
            />
            <Checkbox
              label="Nach rechts"
              checked={drawing.extendRight ?? false}
              onChange={(extendRight) => onChange({ extendRight })}
            />
          </PropertiesSection>
        )}
        {type === "rectangle" && (
          <PropertiesSection title="Hintergrund">
            <ColorField
              label="Farbe"
              value={drawing.fillColor}
              fallback={color}
              onChange={(fillColor) => onChange({ fillColor })}
            />
            <Transparency
              value={drawing.fillOpacity ?? RECTANGLE_FILL_OPACITY}
              onChange={(fillOpacity) => onChange({ fillOpacity })}
            />
          </PropertiesSection>
        )}
        {type === "fib" && (
          <PropertiesSection title="Fibonacci-Levels">
            <FibLevels drawing={drawing} onChange={onChange} />
          </PropertiesSection>
        )}
      </div>
    </section>
  );
}

const PropertiesSection = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className={styles.section}>
    <h3>{title}</h3>
    {children}
  </section>
);

function Transparency({ value, onChange }: { value: number; onChange: (value: number) => void }) {
  const percent = Math.round(value * 100);
  return (
    <RangeField
      label="Transparenz"
      layout="inline"
      min={0}
      max={100}
      value={percent}
      valueText={`${percent}%`}
      onChange={(next) => onChange(next / 100)}
    />
  );
}

const LineSample = ({ name, dash }: { name: string; dash: string | undefined }) => (
  <svg role="img" aria-label={name} width="28" height="8" viewBox="0 0 28 8">
    <line x1="0" y1="4" x2="28" y2="4" stroke="currentColor" strokeWidth="2" strokeDasharray={dash} />
  </svg>
);
