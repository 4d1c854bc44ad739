import { SYMBOL_CATALOGUE } from "../../symbol-catalogue";
import { instrumentOf } from "./instrument";

const DESCRIPTIONS = new Map(SYMBOL_CATALOGUE.map(({ name, description }) => [name, description]));

/**
 * Returns the German description of a well-known market, or an empty text. Searches use it because most brokers
 * describe their symbols only in English: "Silber" must also find XAGUSD.m, "Silver vs US Dollar".
 */
export const wellKnownDescription = (symbol: string): string => DESCRIPTIONS.get(instrumentOf(symbol).own) ?? "";
