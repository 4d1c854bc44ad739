import { Layers } from "lucide-react";
import type { ChartOverlayProps } from "../../chart/contract";
import { OverlayNote, OverlaySetting, OverlaySwitch, OverlayTitle } from "../../controls/OverlaySwitch";
import { useT } from "../../texts";
import { Checkbox, formatUsdShort, NumberField, RadioGroup, Segmented, Select } from "../../ui";
import { useZonesSettings, ZonesStore } from "../overlays/zones-store";

const STRONGEST = [0, 1, 2, 3, 5];
const LEAST_SIZES = [1e5, 2.5e5, 5e5, 1e6, 2e6, 5e6, 1e7, 2.5e7, 5e7, 1e8];
const AUTOMATIC = 0;
const MOST_ZONES = 20;

export function ZonesSwitch({ panelId }: ChartOverlayProps) {
  const t = useT();
  const { enabled, source, style, minNotionalUsd, maxZones } = useZonesSettings(panelId);
  const { toggle, setSource, setMinNotionalUsd, setStyle, setMaxZones } = ZonesStore.getState();
  return (
    <OverlaySwitch
      label={t("zones.toggleLabel")}
      icon={<Layers />}
      title={t("zones.toggleTitle")}
      on={enabled}
      onToggle={() => toggle(panelId)}
      menuTitle={t("zones.settingsOpen")}
    >
      {(close) => (
        <>
          <OverlayTitle title={t("zones.settingsTitle")} closeLabel={t("zones.settingsClose")} onClose={close} />
          <OverlaySetting name={t("zones.source")}>
            <RadioGroup
              look="row"
              label={t("zones.source")}
              value={source}
              onChange={(value) => setSource(panelId, value)}
              options={[
                { value: "book", label: t("zones.sourceBook") },
                { value: "liq", label: t("zones.sourceLiq") },
                { value: "both", label: t("zones.sourceBoth") },
              ]}
            />
          </OverlaySetting>
          {source !== "liq" && <BookSettings panelId={panelId} />}
          <OverlaySetting name={t("zones.minSize")}>
            <Select
              label={t("zones.minSize")}
              hideLabel
              value={minNotionalUsd ?? AUTOMATIC}
              onChange={(usd) => setMinNotionalUsd(panelId, usd)}
              options={[
                { value: AUTOMATIC, label: t("zones.minAuto") },
                ...LEAST_SIZES.map((usd) => ({ value: usd, label: `≥ ${formatUsdShort(usd)}` })),
              ]}
            />
          </OverlaySetting>
          <OverlaySetting name={t("zones.style")}>
            <Segmented
              label={t("zones.style")}
              value={style}
              onChange={(value) => setStyle(panelId, value)}
              options={[
                { value: "areas", label: t("zones.styleAreas") },
                { value: "lines", label: t("zones.styleLines") },
              ]}
            />
          </OverlaySetting>
          <NumberField
            layout="inline"
            label={t("zones.maxZones")}
            value={maxZones}
            min={1}
            max={MOST_ZONES}
            decimals={0}
            onChange={(typed) => typed.is === "number" && setMaxZones(panelId, typed.value)}
          />
          <OverlayNote>{t("zones.hint")}</OverlayNote>
        </>
      )}
    </OverlaySwitch>
  );
}

function BookSettings({ panelId }: { panelId: string }) {
  const t = useT();
  const { buch, genaueLinie, staerkste, standfest } = useZonesSettings(panelId);
  const { setBuch, setGenaueLinie, setStaerkste, setStandfest } = ZonesStore.getState();
  const hint = t("zones.buchHinweis");
  return (
    <>
      <OverlaySetting name={t("zones.buch")}>
        <Segmented
          label={t("zones.buch")}
          value={buch}
          onChange={(value) => setBuch(panelId, value)}
          options={[
            { value: "spot", label: t("zones.buchSpot"), hint },
            { value: "futures", label: t("zones.buchFutures"), hint },
            { value: "beide", label: t("zones.buchBeide"), hint },
          ]}
        />
      </OverlaySetting>
      <OverlaySetting name={t("zones.klarheit")}>
        <Checkbox
          label={t("zones.genaueLinie")}
          title={t("zones.genaueLinieHinweis")}
          checked={genaueLinie}
          onChange={(on) => setGenaueLinie(panelId, on)}
        />
        <Checkbox
          label={t("zones.standfest")}
          title={t("zones.standfestHinweis")}
          checked={standfest}
          onChange={(on) => setStandfest(panelId, on)}
        />
        <Select
          layout="inline"
          label={t("zones.staerkste")}
          title={t("zones.staerksteHinweis")}
          value={staerkste}
          onChange={(count) => setStaerkste(panelId, count)}
          options={STRONGEST.map((n) => ({
            value: n,
            label: n === 0 ? t("zones.staerksteAus") : t("zones.staerksteJe", { n }),
          }))}
        />
      </OverlaySetting>
    </>
  );
}
