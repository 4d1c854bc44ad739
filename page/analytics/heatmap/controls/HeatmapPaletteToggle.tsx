import { useT } from "../../../texts";
import { Segmented } from "../../../ui";
import type { PaletteName } from "../draw/palettes";

interface Props {
  palette: PaletteName;
  onPaletteChange(palette: PaletteName): void;
  /** True if buy orders are green and sell orders red. Leave this out if the heatmap doesn't offer such colours. */
  seiten?: boolean;
  onSeitenChange?(seiten: boolean): void;
}

/**
 * Lets the user choose a palette, or separate colours for buy and sell orders. Choosing the separate colours doesn't
 * change the stored palette.
 */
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
