export interface QuitSteps {
  /** False before the shell was ready: then there is no bridge to stop. */
  hasBridge: () => boolean;
  /** Takes the window away and brings what the user did to the disk; bounded. */
  storePage: () => Promise<void>;
  shutDownBridge: () => Promise<void>;
  /** Ends the bridge without waiting for anything. */
  killBridge: () => void;
  /** An update is to be installed, now or in some seconds. */
  isQuittingForUpdate: () => boolean;
  /** The installer waits for the program's end. */
  isInstallerCalled: () => boolean;
  spawnStandalone: () => void;
  quit: () => void;
  /** Has the program started again once this run has ended. Called when nothing but that end is left. */
  relaunch: () => void;
}

export interface Quit {
  /** Holds the quit until the page is stored, the bridge has stopped and the standalone one has taken over. */
  hold(event: { preventDefault(): void }): Promise<void>;
  /** The program was started again. False when this run goes on and can serve that start itself. */
  takeSecondStart(): boolean;
}

export function createQuit(steps: QuitSteps): Quit {
  let inProgress = false;
  let mayEnd = false;
  let stored: Promise<void> | undefined;
  let respawned = false;
  let startsAgain = false;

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
      if (mayEnd) return;
      if (!inProgress && steps.isInstallerCalled()) {
        // The bridge and the page have had their time before it was called.
        inProgress = mayEnd = true;
        steps.killBridge();
        return;
      }
      event.preventDefault();
      // Whoever asks again does not want to wait for the bridge. What he did is kept all the same.
      const isFirst = !inProgress;
      inProgress = true;
      stored ??= steps.storePage();
      await Promise.all([stored, isFirst && steps.shutDownBridge()]);
      if (mayEnd) return;
      mayEnd = true;
      if (isFirst) respawnStandalone();
      if (startsAgain) steps.relaunch();
      steps.quit();
    },
    takeSecondStart() {
      if (mayEnd && !startsAgain) steps.relaunch();
      startsAgain ||= inProgress;
      return inProgress;
    },
  };
}
