export interface QuitSteps {
  /** False before the shell was ready: then there is no bridge to stop. */
  hasBridge: () => boolean;
  shutDownBridge: () => Promise<void>;
  /** Ends the bridge without waiting for anything. */
  killBridge: () => void;
  isQuittingForUpdate: () => boolean;
  spawnStandalone: () => void;
  quit: () => void;
  /** Starts the program again once this run has ended. */
  relaunch: () => void;
}

export interface Quit {
  /** Holds the first quit until the bridge has stopped and the standalone one has taken over. */
  hold(event: { preventDefault(): void }): Promise<void>;
  /** The program was started again. False when this run goes on and can serve that start itself. */
  takeSecondStart(): boolean;
}

export function createQuit(steps: QuitSteps): Quit {
  let inProgress = false;
  let respawned = false;
  let relaunches = false;

  function respawnStandalone(): void {
    // An installer may have to replace the bridge program.
    if (respawned || steps.isQuittingForUpdate()) return;
    respawned = true;
    try {
      steps.spawnStandalone();
    } catch {
      // The user starts it, or the next login does.
    }
  }

  return {
    async hold(event) {
      if (!steps.hasBridge()) {
        respawnStandalone();
        return;
      }
      // A second request while the first is held ends the program at once.
      if (inProgress) return;
      inProgress = true;
      if (steps.isQuittingForUpdate()) {
        // The installer has given the bridge its time, and the new version waits for this one's end.
        steps.killBridge();
        return;
      }
      event.preventDefault();
      await steps.shutDownBridge();
      respawnStandalone();
      steps.quit();
    },
    takeSecondStart() {
      if (inProgress && !relaunches) {
        relaunches = true;
        steps.relaunch();
      }
      return inProgress;
    },
  };
}
