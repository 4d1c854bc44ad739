import { goingRuns, RunsStore } from "./maker-runs";
import { OutcomeToast } from "./OutcomeToast";
import { RunningToast } from "./RunningToast";

/** Shows the notices of all maker runs, no matter which panels are open: first the active runs, then the ended ones. */
export function MakerToastStack() {
  const { runs } = RunsStore();
  const ended = Object.entries(runs).flatMap(([id, { key, outcome, isDismissed }]) =>
    outcome && !isDismissed ? [{ id, key, outcome }] : [],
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
