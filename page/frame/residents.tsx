import type { ComponentType } from "react";
import { BrokerContextController } from "../state/views/BrokerContextController";

/**
 * Components that live as long as a user is signed in, in the order in which they are mounted above the toolbar.
 * They show nothing, or themselves when they have something to say.
 */
export const RESIDENTS: readonly ComponentType[] = [BrokerContextController];
