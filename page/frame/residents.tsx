import type { ComponentType } from "react";
import { failedLine, SafetyNet } from "../controls/SafetyNet";
import { CloseAllPositionsDialog } from "../positions/close-all/CloseAllPositionsDialog";
import { BrokerContextController } from "./BrokerContextController";
import { AiReasons, PositionNote } from "./record-dialogs";

interface ResidentRow {
  id: string;
  Resident: ComponentType;
}

/**
 * Components that are mounted while a user is signed in, in this order. They are invisible, apart from their dialogs.
 */
const RESIDENTS: readonly ResidentRow[] = [
  { id: "broker-context", Resident: BrokerContextController },
  { id: "close-all", Resident: CloseAllPositionsDialog },
  { id: "ai-reasons", Resident: AiReasons },
  { id: "position-note", Resident: PositionNote },
];

export const Residents = () =>
  RESIDENTS.map(({ id, Resident }) => (
    <SafetyNet key={id} fallback={failedLine}>
      <Resident />
    </SafetyNet>
  ));
