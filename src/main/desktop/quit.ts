export interface QuitSteps {
  /** Returns false if the app isn't ready yet, because there is no bridge to stop then. */
  hasBridge: () => boolean;
  /** Hides the window and writes the user's changes to the disk. Has a time limit. */
  storePage: () => Promise<void>;
  shutDownBridge: () => Promise<void>;
  /** Ends the bridge at once, without a clean stop. */
  killBridge: () => void;
  isQuittingForUpdate: () => boolean;
  /** Returns true if the installer has been started and waits for the program's end. */
  isInstallerCalled: () => boolean;
  spawnStandalone: () => void;
  quit: () => void;
  /**
   * Makes the program start again after it has quit. Called only just before the quit, because on Windows this can
   * already start the installer of an update.
   */
  relaunch: () => void;
}

export interface Quit {
  /**
   * Delays the quit until the page's data is stored, the bridge has stopped, and the standalone bridge has started. The
   * standalone bridge keeps MetaTrader connected while this program is closed.
   */
  hold(event: { preventDefault(): void }): Promise<void>;
  /**
   * Call when the user starts the program although it is still running. If a quit is in progress, returns true, and the
   * program starts again after the quit. Otherwise returns false, and the caller must show the window.
   */
  takeSecondStart(): boolean;
}

export function createQuit(steps: QuitSteps): Quit {
  let inProgress = false;
  let mayEnd = false;
  let stored: Promise<void> | undefined;
  let respawned = false;
  let startsAgain = false;

  function respawnStandalone(): void {
    // Don't start the standalone bridge before an update, because the installer may have to replace the bridge program.
    if (respawned || steps.isQuittingForUpdate()) return;
    respawned = true;
    try {
      steps.spawnStandalone();
    } catch {
      // Ignore the error: the standalone bridge starts at the next login, or the user starts it.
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
        // Before the installer was started, the page's data was stored and the bridge was told to stop. So only make
        // sure that the bridge has ended.
        inProgress = mayEnd = true;
        steps.killBridge();
        return;
      }
      event.preventDefault();
      // On a second quit, the user doesn't want to wait for the bridge any longer. Still store the user's changes.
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
