import { Ellipsis } from "lucide-react";
import type { ReactNode } from "react";
import { useT } from "../texts";
import { IconButton, Popover } from "../ui";
import styles from "./MoreActions.module.css";

interface Props {
  /** What the actions are about: the popover may cover its row. */
  name: string;
  children: ReactNode;
}

/** The actions of a position whose row has no room for them. */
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
