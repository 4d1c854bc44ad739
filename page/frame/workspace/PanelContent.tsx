import { type ComponentType, lazy, memo, Suspense } from "react";
import { useT } from "../../texts";
import { EmptyState, Spinner } from "../../ui";
import { isPanelId, PANEL_IDS, type PanelId } from "../panel-ids";
import { PANELS, type PanelProps } from "../panels";
import { panelTitle } from "./panel-records";

const CONTENTS: ReadonlyMap<PanelId, ComponentType<PanelProps>> = new Map(
  PANEL_IDS.flatMap((id) => {
    const load = PANELS.get(id)?.load;
    return load ? [[id, lazy(async () => ({ default: await load() }))] as const] : [];
  }),
);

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
  const Content = CONTENTS.get(component);
  if (!Content) return <NotYet title={panelTitle(component)} />;
  return (
    <Suspense fallback={<Spinner />}>
      <Content {...contentProps(component, instanceId, params, where)} {...(setTitle ? { setTitle } : {})} />
    </Suspense>
  );
});

function contentProps(component: PanelId, panelId: string, params: Props["params"], where: Props["where"]): PanelProps {
  const row = PANELS.get(component);
  const symbol = text(params?.symbol) ?? row?.symbols?.[where === "dock" ? 1 : 0];
  const timeframe = text(params?.timeframe) ?? row?.timeframe;
  // Only a dock hands the profile panel its start; a docked footprint chooses its timeframe itself.
  const docked = where === "dock" && component === "profil";
  return {
    panelId,
    ...(row?.symbols && symbol ? { symbol } : {}),
    ...(row?.timeframe && timeframe && !(where === "dock" && component === "footprint") ? { timeframe } : {}),
    ...(docked && typeof params?.modus === "string" ? { modus: params.modus } : {}),
    ...(docked && typeof params?.tage === "number" ? { tage: params.tage } : {}),
  };
}

const text = (value: unknown) => (typeof value === "string" ? value : undefined);

function NotYet({ title }: { title: string }) {
  const t = useT();
  return <EmptyState title={t("connectDialog.comingSoonTitle", { name: title })} />;
}
