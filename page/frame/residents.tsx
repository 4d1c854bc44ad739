import type { ComponentType } from "react";
import { failedLine, SafetyNet } from "../controls/SafetyNet";
import { CloseAllPositionsDialog } from "../positions/close-all/CloseAllPositionsDialog";
import { MakerToastStack } from "../trading/maker/MakerToastStack";
import { BrokerContextController } from "./BrokerContextController";
import { AiReasons, PositionNote } from "./record-dialogs";
import { UpdateBanner } from "./update-banner/UpdateBanner";

interface ResidentRow {
  id: string;
  /** Also there before the sign-in. */
  signedOut?: boolean;
  Resident: ComponentType;
}

/**
 * Components that live as long as a user is signed in, in the order in which they are mounted above the toolbar.
 * They show nothing, or themselves when they have something to say.
 */
const RESIDENTS: readonly ResidentRow[] = [
  { id: "update", signedOut: true, Resident: UpdateBanner },
  { id: "broker-context", Resident: BrokerContextController },
  { id: "maker-runs", Resident: MakerToastStack },
  { id: "close-all", Resident: CloseAllPositionsDialog },
  { id: "ai-reasons", Resident: AiReasons },
  { id: "position-note", Resident: PositionNote },
];

/** With `signedOut` only those that are there before the sign-in too. */
export function Residents({ signedOut = false }: { signedOut?: boolean }) {
  return RESIDENTS.filter((row) => row.signedOut || !signedOut).map(({ id, Resident }) => (
    <SafetyNet key={id} fallback={failedLine}>
      <Resident />
    </SafetyNet>
  ));
}
