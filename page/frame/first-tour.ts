import { keepAsking } from "../state/poll";
import { readWorkspaces } from "../state/sync/read-workspaces";
import { OPEN_DIALOGS } from "../ui";
import { closeDialog, openDialog } from "./shell-store";

/**
 * Opens the tour as soon as the server has answered. On a new computer, only the settings on the server say whether the
 * user has already seen the tour, and the sync applies them when this answer arrives. Returns a function that closes
 * the tour. Call that function when the settings say that the user has seen it.
 */
export function openFirstTour(): () => void {
  const stopAsking = keepAsking(readWorkspaces, () => {
    // With a slow server, the user may already be filling in a dialog. Then the tour opens at the next start.
    if (!document.querySelector(OPEN_DIALOGS)) openDialog("tour");
  });
  return () => {
    stopAsking();
    closeDialog("tour");
  };
}
