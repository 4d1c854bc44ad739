import { useT } from "../../texts";
import { Notice } from "../../ui";

/**
 * Shows the warnings about an answer. Place this component directly below the answer, because in a long conversation
 * nobody would find the warnings elsewhere.
 */
export function CoachWarnings({ warnings = [] }: { warnings?: readonly string[] | undefined }) {
  const t = useT();
  return warnings.length > 0 && <Notice tone="warning">{warnings.map((key) => t(key)).join(" ")}</Notice>;
}
