import { LeftRunsStore, stopLeftRun } from "./left-runs";
import { MakerRunStore, stopMakerRun } from "./maker-runs";
import { OutcomeToast } from "./OutcomeToast";
import { RunningToast } from "./RunningToast";

/** The maker runs of the whole terminal among its other messages, whatever panel is open: what goes on, then what has ended, the newest first. */
export function MakerToastStack() {
  const running = Object.entries(MakerRunStore((state) => state.fortschritt));
  const left = Object.entries(LeftRunsStore((state) => state.runs));
  const ended = Object.entries(MakerRunStore((state) => state.ausgang)).sort(([, a], [, b]) => b.zeitMs - a.zeitMs);
  return (
    <>
      {running.map(([key, progress]) => (
        <RunningToast
          key={key + progress.startMs}
          id={key}
          runKey={key}
          progress={progress}
          onStop={() => stopMakerRun(key)}
        />
      ))}
      {left.map(([id, { key, progress }]) => (
        <RunningToast key={id} id={id} runKey={key} progress={progress} isLeft onStop={() => stopLeftRun(id)} />
      ))}
      {ended.map(([key, outcome]) => (
        <OutcomeToast key={key} runKey={key} outcome={outcome} />
      ))}
    </>
  );
}
