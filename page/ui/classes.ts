/** Joins class names. Leaves out values that aren't set. */
export const classes = (...names: (string | false | null | undefined)[]) => names.filter(Boolean).join(" ");
