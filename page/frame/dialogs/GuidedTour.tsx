import { useEffect, useRef, useState } from "react";
import { ACTIONS, EVENTS, type EventData, Joyride, type Placement, STATUS } from "react-joyride";
import { SettingsStore } from "../../state/settings-store";
import { sendEvent } from "../../state/window-events";
import { useT } from "../../texts";
import type { ShellDialogProps } from "../dialogs";

/** Time for the marked panels to be mounted. */
const READY_AFTER_MS = 200;

const STEPS: readonly { target: string; placement: Placement | "center"; title: string; content: string }[] = [
  { target: "body", placement: "center", title: "tour.welcome", content: "tour.welcomeBody" },
  { target: '[data-tour="chart"]', placement: "right", title: "tour.step1Title", content: "tour.step1Body" },
  { target: '[data-tour="watchlist"]', placement: "left", title: "tour.step2Title", content: "tour.step2Body" },
  { target: "body", placement: "center", title: "tour.step3Title", content: "tour.step3Body" },
  { target: '[data-tour="trade"]', placement: "left", title: "tour.step4Title", content: "tour.step4Body" },
  { target: "body", placement: "center", title: "tour.step5Title", content: "tour.step5Body" },
];

/** Walks a new user through the terminal; however it ends, it doesn't begin by itself again. */
export function GuidedTour({ open, onClose }: ShellDialogProps) {
  const t = useT();
  const [ready, setReady] = useState(false);
  const [index, setIndex] = useState(0);
  // The kit reports an end more than once.
  const ended = useRef(false);
  useEffect(() => {
    if (!open) return;
    ended.current = false;
    const timer = setTimeout(() => setReady(true), READY_AFTER_MS);
    return () => {
      clearTimeout(timer);
      setReady(false);
      setIndex(0);
    };
  }, [open]);

  const end = (finished: boolean) => {
    if (ended.current) return;
    ended.current = true;
    SettingsStore.getState().setHasSeenTour(true);
    onClose();
    if (finished) sendEvent("brantel:open-panel", { id: "coach" });
  };
  const onEvent = ({ status, action, type, index: at }: EventData) => {
    const left = action === ACTIONS.CLOSE || action === ACTIONS.SKIP;
    if (left || status === STATUS.FINISHED || status === STATUS.SKIPPED)
      return end(!left && status === STATUS.FINISHED);
    if (type !== EVENTS.STEP_AFTER && type !== EVENTS.TARGET_NOT_FOUND) return;
    if (action === ACTIONS.PREV) return setIndex(Math.max(0, at - 1));
    if (at + 1 >= STEPS.length) return end(true);
    setIndex(at + 1);
  };

  if (!open || !ready) return null;
  return (
    <Joyride
      run
      continuous
      stepIndex={index}
      onEvent={onEvent}
      steps={STEPS.map(({ title, content, ...step }) => ({ ...step, title: t(title), content: t(content) }))}
      locale={{
        back: t("tour.back"),
        close: t("tour.skip"),
        skip: t("tour.skip"),
        last: t("tour.done"),
        next: t("tour.next"),
        nextWithProgress: `${t("tour.next")} ({current}/{total})`,
      }}
      styles={{ buttonPrimary: { color: "var(--c-on-color)" }, buttonBack: { color: "var(--c-text-secondary)" } }}
      // Beside a panel that fills a small window there is no room: better over it than over the edge.
      floatingOptions={{ shiftOptions: { crossAxis: true } }}
      options={{
        buttons: ["back", "skip", "primary"],
        showProgress: true,
        skipBeacon: true,
        overlayClickAction: false,
        dismissKeyAction: "close",
        // A layout without the marked panel passes the step over at once.
        targetWaitTimeout: 0,
        backgroundColor: "var(--c-bg-elevated)",
        arrowColor: "var(--c-bg-elevated)",
        textColor: "var(--c-text-secondary)",
        primaryColor: "var(--c-accent)",
        overlayColor: "var(--c-backdrop)",
        width: 340,
        zIndex: 2000,
      }}
    />
  );
}
