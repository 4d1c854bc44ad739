import { memo } from "react";
import { SafetyNet } from "../../controls/SafetyNet";
import { useT } from "../../texts";
import { EmptyState, Spinner, useLoaded } from "../../ui";
import { isPanelId, type PanelId } from "../panel-ids";
import { PANELS, type PanelProps } from "../panels";
import { panelTitle } from "./panel-titles";

interface Props {
  component: string;
  instanceId: string;
  params?: Record<string, unknown> | undefined;
  where: "float" | "dock";
  setTitle?: (title: string) => void;
}

/** A panel's content knows neither dock nor window: moving its frame must not render it. */
export const PanelContent = memo(function PanelContent({ component, instanceId, params, where, setTitle }: Props) {
  if (!isPanelId(component)) return null;
  if (!PANELS.get(component)?.load) return <NotYet title={panelTitle(component)} />;
  const given = { ...contentProps(component, instanceId, params, where), ...(setTitle ? { setTitle } : {}) };
  return (
    <SafetyNet>
      <LoadedPanel id={component} {...given} />
    </SafetyNet>
  );
});

function LoadedPanel({ id, ...props }: PanelProps & { id: PanelId }) {
  const Content = useLoaded(PANELS.get(id)?.load);
  return Content ? <Content {...props} /> : <EmptyState title={<Spinner />} />;
}

function contentProps(component: PanelId, panelId: string, params: Props["params"], where: Props["where"]): PanelProps {
  const row = PANELS.get(component);
  const symbol = text(params?.symbol) ?? row?.symbols?.[where === "dock" ? 1 : 0];
  const timeframe = text(params?.timeframe) ?? row?.timeframe;
  // Only a dock hands the profile panel its start; a docked footprint chooses its timeframe itself.
  const isDockedProfile = where === "dock" && component === "profil";
  return {
    panelId,
    ...(row?.symbols && symbol ? { symbol } : {}),
    ...(row?.timeframe && timeframe && !(where === "dock" && component === "footprint") ? { timeframe } : {}),
    ...(isDockedProfile && typeof params?.modus === "string" ? { modus: params.modus } : {}),
    ...(isDockedProfile && typeof params?.tage === "number" ? { tage: params.tage } : {}),
  };
}

const text = (value: unknown) => (typeof value === "string" ? value : undefined);

function NotYet({ title }: { title: string }) {
  const t = useT();
  return <EmptyState title={t("connectDialog.comingSoonTitle", { name: title })} />;
}
