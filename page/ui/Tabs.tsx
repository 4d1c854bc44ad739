import { Tabs as Kit } from "radix-ui";
import type { ReactNode } from "react";
import { CutName } from "./Cut";
import styles from "./Tabs.module.css";

export interface Tab<T extends string> {
  value: T;
  label: string;
}

export interface TabsProps<T extends string> {
  /** The name of the row of tabs, for screen readers. */
  label: string;
  value: T;
  onChange: (value: T) => void;
  tabs: readonly Tab<T>[];
  /** The content of the chosen tab. The caller must change the content together with `value`. */
  children?: ReactNode;
}

export function Tabs<T extends string>({ label, value, onChange, tabs, children }: TabsProps<T>) {
  return (
    <Kit.Root className={styles.tabs} value={value} onValueChange={(next) => onChange(next as T)}>
      <Kit.List className={styles.list} aria-label={label}>
        {tabs.map((tab) => (
          <Kit.Trigger
            key={tab.value}
            value={tab.value}
            className={styles.tab}
            {...(children === undefined ? { "aria-controls": undefined } : {})}
          >
            <CutName>{tab.label}</CutName>
          </Kit.Trigger>
        ))}
      </Kit.List>
      {children !== undefined && (
        <Kit.Content className={styles.content} value={value}>
          {children}
        </Kit.Content>
      )}
    </Kit.Root>
  );
}
