import { Ellipsis } from "lucide-react";
import type { ReactNode } from "react";
import { useT } from "../texts";
import { IconButton, Popover } from "../ui";
import styles from "./MoreActions.module.css";

interface Props {
  /** The name of the position, which the popover repeats because it may cover the position's row. */
  name: string;
  children: ReactNode;
}

/** A button that opens the actions of a position, for rows without enough room for all actions. */
export function MoreActions({ name, children }: Props) {
  const t = useT();
  return (
    <Popover
      label={name}
      align="end"
      className={styles.actions}
      trigger={<IconButton size="small" icon={<Ellipsis />} label={t("positions.spAktionen")} />}
    >
      <b>{name}</b>
      {children}
    </Popover>
  );
}
