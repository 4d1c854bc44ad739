import { t } from "../texts";
import type { NumberFault } from "../ui";

/** Returns the message for a typed text that isn't a valid number. */
export const faultText = ({ art, ...values }: NumberFault): string => t(`typed.${art}`, values);
