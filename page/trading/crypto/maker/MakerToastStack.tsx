import { goingRuns, RunsStore } from "./maker-runs";
import { OutcomeToast } from "./OutcomeToast";
import { RunningToast } from "./RunningToast";

/** The maker runs of the whole terminal among its other messages, whatever panel is open: what goes on, then what has ended, the newest first. */
export function MakerToastStack() {
  const { runs } = RunsStore();
  const ended = Object.entries(runs).flatMap(([id, { key, outcome, isRead }]) =>
    outcome && !isRead ? [{ id, key, outcome }] : [],
  );
  return (
    <>
      {goingRuns(runs).map(({ id, key, progress }) => (
        <RunningToast key={id} id={id} runKey={key} progress={progress} />
      ))}
      {ended
        .sort((a, b) => b.outcome.zeitMs - a.outcome.zeitMs)
        .map(({ id, key, outcome }) => (
          <OutcomeToast key={id} id={id} runKey={key} outcome={outcome} />
        ))}
    </>
  );
}
