import { useT } from "../../texts";
import { Notice } from "../../ui";

/** They stand with the answer that they are about: in a long conversation nobody would find them elsewhere. */
export function CoachWarnings({ warnings = [] }: { warnings?: readonly string[] | undefined }) {
  const t = useT();
  return warnings.length > 0 && <Notice tone="warning">{warnings.map((key) => t(key)).join(" ")}</Notice>;
}
