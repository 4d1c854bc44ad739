import type { ComponentType } from "react";
import { BrokerContextController } from "./BrokerContextController";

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
export const RESIDENTS: readonly ResidentRow[] = [{ id: "broker-context", Resident: BrokerContextController }];
