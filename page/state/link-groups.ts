import type { ColourGroup } from "./types";

/** The groups that share a symbol. */
export const LINK_GROUPS: readonly ColourGroup[] = ["blue", "green", "red", "yellow"];
