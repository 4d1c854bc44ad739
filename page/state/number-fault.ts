import { t } from "../texts";
import type { NumberFault } from "../ui";

/** Why a typed text can't be taken as a number. */
export const faultText = ({ art, ...values }: NumberFault): string => t(`typed.${art}`, values);
