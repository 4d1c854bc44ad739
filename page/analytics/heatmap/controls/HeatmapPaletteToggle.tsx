import { useT } from "../../../texts";
import { Segmented } from "../../../ui";
import type { PaletteName } from "../draw/palettes";

interface Props {
  palette: PaletteName;
  onPaletteChange(palette: PaletteName): void;
  /** Side colours, for the heatmaps that have them. */
  seiten?: boolean;
  onSeitenChange?(seiten: boolean): void;
}

/** Side colours and palettes are one choice, though a palette stays chosen behind the side colours. */
export function HeatmapPaletteToggle({ palette, onPaletteChange, seiten = false, onSeitenChange }: Props) {
  const t = useT();
  const hint = t("liqmap.paletteToggle");
  return (
    <Segmented
      label={hint}
      value={seiten ? "seiten" : palette}
      onChange={(choice) => {
        onSeitenChange?.(choice === "seiten");
        if (choice !== "seiten" && choice !== palette) onPaletteChange(choice);
      }}
      options={[
        ...(onSeitenChange
          ? [{ value: "seiten" as const, label: t("liqmap.seiten"), hint: t("liqmap.seitenTitel") }]
          : []),
        { value: "classic", label: t("liqmap.paletteClassic"), hint },
        { value: "magma", label: t("liqmap.paletteMagma"), hint },
      ]}
    />
  );
}
