import type { ColourGroup } from "./types";

/** The groups of linked panels. All panels of a group show the same symbol. */
export const LINK_GROUPS: readonly ColourGroup[] = ["blue", "green", "red", "yellow"];
