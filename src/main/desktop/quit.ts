export interface QuitSteps {
  /** False before the shell was ready: then there is no bridge to stop. */
  hasBridge: () => boolean;
  shutDownBridge: () => Promise<void>;
  isQuittingForUpdate: () => boolean;
  spawnStandalone: () => void;
  quit: () => void;
}

/** Holds the first quit until the bridge has stopped and the standalone one has taken over. */
export function createQuitHandler(steps: QuitSteps): (event: { preventDefault(): void }) => Promise<void> {
  let inProgress = false;
  let respawned = false;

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

  return async (event) => {
    if (!steps.hasBridge()) {
      respawnStandalone();
      return;
    }
    // A second request while the first is held ends the program at once.
    if (inProgress) return;
    inProgress = true;
    event.preventDefault();
    await steps.shutDownBridge();
    respawnStandalone();
    steps.quit();
  };
}
