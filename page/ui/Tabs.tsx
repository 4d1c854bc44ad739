import { Tabs as Kit } from "radix-ui";
import type { ReactNode } from "react";
import { Cut } from "./Cut";
import { classes } from "./classes";
import styles from "./Tabs.module.css";

export interface Tab<T extends string> {
  value: T;
  label: ReactNode;
  /** A number or an icon after the label. */
  badge?: ReactNode;
  disabled?: boolean;
  title?: string;
}

export interface TabsProps<T extends string> {
  /** The name of the row of tabs, for screen readers. */
  label: string;
  value: T;
  onChange: (value: T) => void;
  tabs: readonly Tab<T>[];
  /** The content of the chosen tab. The caller must change the content together with `value`. */
  children?: ReactNode;
  /** Buttons to the right of the tabs. */
  actions?: ReactNode;
  className?: string;
}

export function Tabs<T extends string>({ label, value, onChange, tabs, children, actions, className }: TabsProps<T>) {
  return (
    <Kit.Root className={classes(styles.tabs, className)} value={value} onValueChange={(next) => onChange(next as T)}>
      <div className={styles.row}>
        <Kit.List className={styles.list} aria-label={label}>
          {tabs.map((tab) => (
            <Kit.Trigger
              key={tab.value}
              value={tab.value}
              className={styles.tab}
              disabled={tab.disabled}
              data-tooltip={tab.title}
              {...(children === undefined ? { "aria-controls": undefined } : {})}
            >
              <Cut>{tab.label}</Cut>
              {tab.badge !== undefined && <span className={styles.badge}>{tab.badge}</span>}
            </Kit.Trigger>
          ))}
        </Kit.List>
        {actions}
      </div>
      {children !== undefined && (
        <Kit.Content className={styles.content} value={value}>
          {children}
        </Kit.Content>
      )}
    </Kit.Root>
  );
}
