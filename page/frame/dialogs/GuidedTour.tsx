import { useEffect, useId, useRef, useState } from "react";
import {
  ACTIONS,
  EVENTS,
  type EventData,
  Joyride,
  type Placement,
  STATUS,
  type TooltipRenderProps,
} from "react-joyride";
import { SettingsStore } from "../../state/settings-store";
import { sendEvent } from "../../state/window-events";
import { useT } from "../../texts";
import { Button } from "../../ui";
import type { ShellDialogProps } from "../shell-store";
import styles from "./GuidedTour.module.css";

/** The delay before the tour starts, so that the panels are on the screen. */
const READY_AFTER_MS = 200;

interface TourStep {
  target: string;
  placement: Placement | "center";
  title: string;
  content: string;
}

const STEPS: readonly TourStep[] = [
  { target: "body", placement: "center", title: "tour.welcome", content: "tour.welcomeBody" },
  { target: '[data-tour="chart"]', placement: "right", title: "tour.step1Title", content: "tour.step1Body" },
  { target: '[data-tour="watchlist"]', placement: "left", title: "tour.step2Title", content: "tour.step2Body" },
  { target: "body", placement: "center", title: "tour.step3Title", content: "tour.step3Body" },
  { target: '[data-tour="trade"]', placement: "left", title: "tour.step4Title", content: "tour.step4Body" },
  { target: "body", placement: "center", title: "tour.step5Title", content: "tour.step5Body" },
];

/** Leaves out steps about panels that aren't on the screen, so that the user sees the right number of steps. */
const stepsOnScreen = () => STEPS.filter(({ target }) => document.querySelector(target));

/** Shows a new user around the terminal. However the tour ends, it never starts automatically again. */
export function GuidedTour({ open, onClose }: ShellDialogProps) {
  const t = useT();
  const [steps, setSteps] = useState<readonly TourStep[]>([]);
  const [index, setIndex] = useState(0);
  // The tour library can report the end more than once.
  const ended = useRef(false);
  useEffect(() => {
    if (!open) return;
    ended.current = false;
    const timer = setTimeout(() => setSteps(stepsOnScreen()), READY_AFTER_MS);
    return () => {
      clearTimeout(timer);
      setSteps([]);
      setIndex(0);
    };
  }, [open]);

  const end = (finished: boolean) => {
    if (ended.current) return;
    ended.current = true;
    SettingsStore.getState().setHasSeenTour(true);
    onClose();
    // The text of the last step says that the coach opens.
    if (finished) sendEvent("brantel:open-panel", { id: "coach" });
  };
  const onEvent = ({ status, action, type, index: at }: EventData) => {
    const left = action === ACTIONS.CLOSE || action === ACTIONS.SKIP;
    if (left || status === STATUS.FINISHED || status === STATUS.SKIPPED)
      return end(!left && status === STATUS.FINISHED);
    if (type !== EVENTS.STEP_AFTER && type !== EVENTS.TARGET_NOT_FOUND) return;
    if (action === ACTIONS.PREV) return setIndex(Math.max(0, at - 1));
    if (at + 1 >= steps.length) return end(true);
    setIndex(at + 1);
  };

  if (!open || steps.length === 0) return null;
  return (
    <Joyride
      run
      continuous
      stepIndex={index}
      onEvent={onEvent}
      steps={steps.map(({ title, content, ...step }) => ({ ...step, title: t(title), content: t(content) }))}
      tooltipComponent={StepCard}
      // If there is no room beside the panel, the card may cover the panel, but must stay inside the window.
      floatingOptions={{ shiftOptions: { crossAxis: true } }}
      options={{
        buttons: ["back", "skip", "primary"],
        showProgress: true,
        skipBeacon: true,
        overlayClickAction: false,
        dismissKeyAction: "close",
        // Skip a step immediately if its panel isn't in the layout.
        targetWaitTimeout: 0,
        arrowColor: "var(--c-bg-elevated)",
        overlayColor: "var(--c-backdrop)",
        zIndex: 2000,
      }}
    />
  );
}

function StepCard({ step, index, size, isLastStep, backProps, skipProps, primaryProps }: TooltipRenderProps) {
  const t = useT();
  const id = useId();
  return (
    <div role="alertdialog" aria-modal aria-labelledby={id} className={styles.card}>
      <h2 id={id}>{step.title}</h2>
      <p>{step.content}</p>
      <footer>
        {!isLastStep && (
          <Button variant="ghost" onClick={skipProps.onClick}>
            {t("tour.skip")}
          </Button>
        )}
        <span />
        {index > 0 && <Button onClick={backProps.onClick}>{t("tour.back")}</Button>}
        {/* The tour library uses this attribute to find the button that gets the focus. */}
        <Button variant="primary" data-action={primaryProps["data-action"]} onClick={primaryProps.onClick}>
          {isLastStep ? t("tour.done") : `${t("tour.next")} (${index + 1}/${size})`}
        </Button>
      </footer>
    </div>
  );
}
