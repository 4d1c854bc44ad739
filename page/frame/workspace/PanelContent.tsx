import { memo, type ReactNode, useEffect, useRef, useState } from "react";
import { PanelFitContext } from "../../controls/panel-fit";
import { SafetyNet } from "../../controls/SafetyNet";
import { LoadingState, useLoaded } from "../../ui";
import type { PanelProps } from "../panel-props";
import { isPanelId, PANELS, type PanelId } from "../panels";
import styles from "./PanelContent.module.css";
import { panelNeeds } from "./panel-needs";

interface Props {
  component: string;
  instanceId: string;
  params?: Record<string, unknown> | undefined;
  where: "float" | "dock";
  setTitle?: (title: string) => void;
}

/**
 * The content of a panel. It doesn't depend on the dock or window around it, so moving the panel doesn't render its
 * content again.
 */
export const PanelContent = memo(function PanelContent({ component, instanceId, params, where, setTitle }: Props) {
  if (!isPanelId(component)) return null;
  const given = { ...contentProps(component, instanceId, params, where), ...(setTitle ? { setTitle } : {}) };
  return (
    <FittingPlace component={component} instanceId={instanceId}>
      <SafetyNet>
        <LoadedPanel id={component} {...given} />
      </SafetyNet>
    </FittingPlace>
  );
});

/**
 * Tells the panel whether it has at least its minimum size. Restores the panel's scroll positions after the dock has
 * hidden or moved it.
 */
function FittingPlace({
  component,
  instanceId,
  children,
}: {
  component: PanelId;
  instanceId: string;
  children: ReactNode;
}) {
  const place = useRef<HTMLDivElement>(null);
  const [fits, setFits] = useState(true);
  useEffect(() => {
    const element = place.current;
    if (!element) return;
    // The dock removes a panel from the page while it is hidden, and for a moment when another panel opens or closes
    // beside it. This resets all its scroll positions without a scroll event. So store them here.
    const tops = new Map<Element, number>();
    const onScroll = ({ target }: Event) => target instanceof Element && tops.set(target, target.scrollTop);
    element.addEventListener("scroll", onScroll, { capture: true, passive: true });
    const checkFit = () => {
      const { least } = panelNeeds(component);
      const { clientWidth, clientHeight } = element;
      // If the width is 0, the panel is hidden. Allow two pixels less, because borders and rounding can take that much.
      if (clientWidth > 0) setFits(clientWidth + 2 >= least.width && clientHeight + 2 >= least.height);
    };
    const observer = new ResizeObserver(() => {
      checkFit();
      if (element.clientWidth === 0) return;
      for (const [part, top] of tops) {
        if (!element.contains(part)) tops.delete(part);
        else if (part.scrollTop === 0) part.scrollTop = top;
      }
    });
    observer.observe(element);
    // The minimum size depends on the text size, which can change while the panel keeps its size.
    const textSizes = new MutationObserver(checkFit);
    textSizes.observe(document.documentElement, { attributeFilter: ["data-density"] });
    return () => {
      observer.disconnect();
      textSizes.disconnect();
      element.removeEventListener("scroll", onScroll, { capture: true });
    };
  }, [component]);
  return (
    <PanelFitContext value={fits}>
      <div ref={place} className={styles.place} data-tour={instanceId}>
        {children}
      </div>
    </PanelFitContext>
  );
}

function LoadedPanel({ id, ...props }: PanelProps & { id: PanelId }) {
  const Content = useLoaded(PANELS[id].load);
  return Content ? <Content {...props} /> : <LoadingState />;
}

function contentProps(component: PanelId, panelId: string, params: Props["params"], where: Props["where"]): PanelProps {
  const row = PANELS[component];
  const symbol = text(params?.symbol) ?? row.symbols?.[where === "dock" ? 1 : 0];
  const timeframe = text(params?.timeframe) ?? row.timeframe;
  // Exceptions in the dock: a profile panel also gets `modus` and `tage`, and a footprint chart gets no timeframe, so
  // it begins with the default timeframe of charts.
  const isDockedProfile = where === "dock" && component === "profil";
  return {
    panelId,
    ...(row.symbols && symbol ? { symbol } : {}),
    ...(row.timeframe && timeframe && !(where === "dock" && component === "footprint") ? { timeframe } : {}),
    ...(isDockedProfile && typeof params?.modus === "string" ? { modus: params.modus } : {}),
    ...(isDockedProfile && typeof params?.tage === "number" ? { tage: params.tage } : {}),
  };
}

const text = (value: unknown) => (typeof value === "string" ? value : undefined);
