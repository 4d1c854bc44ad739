import { SlidersHorizontal } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton, Popover } from "../../ui";
import styles from "./FoldedTools.module.css";

interface Props {
  label: string;
  /** True if the tools are behind one button, because the toolbar has no room for them. */
  isFolded: boolean;
  children: ReactNode;
}

export function FoldedTools({ label, isFolded, children }: Props) {
  if (!isFolded) return children;
  return (
    <Popover label={label} trigger={<IconButton label={label} icon={<SlidersHorizontal />} />}>
      <div className={styles.tools}>{children}</div>
    </Popover>
  );
}
