import { useEffect, useState } from "react";
import type { Candle } from "../../../state/types";
import { worldTime } from "../../../state/when";
import { useT } from "../../../texts";
import { type Corner, type PanelPlace, sendLineToCharts, sendRangeToCharts } from "./chart-levels";
import type { SessionScene } from "./draw-sessions";
import type { ProfilTool } from "./ProfilToolbar";
import { snapToStep } from "./price-axis";
import type { Spot } from "./spot-menu";

/** Draws a line or a range in the charts when the user clicks on the profiles, for as long as a tool is chosen. */
export function useProfilTool(place: PanelPlace, scene: SessionScene | null, candles: readonly Candle[]) {
  const t = useT();
  const [tool, setTool] = useState<ProfilTool | null>(null);
  /** The first corner of a range whose second corner is still missing. */
  const [corner, setCorner] = useState<Corner | null>(null);
  const chooseTool = (next: ProfilTool | null) => {
    setTool(next);
    setCorner(null);
  };
  // The first corner has a price of the old symbol, so drop it when the symbol changes.
  useEffect(() => () => setCorner(null), [place.symbol]);
  useEffect(() => {
    if (!tool) return;
    const listen = ({ key }: KeyboardEvent) => {
      if (key !== "Escape") return;
      setTool(null);
      setCorner(null);
    };
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, [tool]);

  const draw = ({ price, profile }: Spot) => {
    if (!scene) return;
    const preis = snapToStep(price, scene.step);
    const now = Math.floor(worldTime() / 1000);
    const von = profile?.von ?? candles[0]?.time ?? now;
    if (tool === "linie") return sendLineToCharts(place, preis, von);
    if (!corner) return setCorner({ preis, von, bis: profile?.bis ?? candles.at(-1)?.time ?? now });
    sendRangeToCharts(place, corner, preis);
    setCorner(null);
  };

  const hint = () => {
    if (!tool) return null;
    if (place.group === "none") return t("profil.keineGruppe");
    if (tool === "linie") return t("profil.hinweisLinie");
    return corner
      ? t("profil.hinweisBereich2", { preis: scene?.texts.price(corner.preis) })
      : t("profil.hinweisBereich1");
  };
  return { tool, chooseTool, draw, hint: hint() };
}
