import { type ReactNode, type SyntheticEvent, useState } from "react";
import { Cut } from "./Cut";
import { classes } from "./classes";
import styles from "./Panel.module.css";

interface PartProps {
  children: ReactNode;
  className?: string;
}

/** The content of a panel. The header and the toolbar keep their height. `PanelBody` fills the rest and can scroll. */
export const Panel = ({ children, className }: PartProps) => (
  <section className={classes(styles.panel, className)}>{children}</section>
);

export interface PanelHeaderProps {
  /** Leave this out if it would only repeat the name on the panel's tab. */
  title?: ReactNode;
  /** A grey text after the title. */
  detail?: ReactNode;
  /** Buttons and other controls at the right end. */
  actions?: ReactNode;
  className?: string;
}

export const PanelHeader = ({ title, detail, actions, className }: PanelHeaderProps) => (
  <header className={classes(styles.header, className)}>
    {title && (
      <h2 className={styles.title} data-cut>
        {title}
      </h2>
    )}
    {detail && <Cut className={styles.detail}>{detail}</Cut>}
    {actions && <div className={styles.actions}>{actions}</div>}
  </header>
);

/** A row of small controls. In a narrow panel, the controls wrap into several rows. */
export const PanelToolbar = ({ label, children, className }: PartProps & { label: string }) => (
  <div role="toolbar" aria-label={label} className={classes(styles.toolbar, className)}>
    {children}
  </div>
);

/** Fills the free space in a toolbar, so that the controls after it are at the right end. */
export const ToolbarSpace = () => <span className={styles.space} />;

export const ToolbarSeparator = () => <span className={styles.separator} aria-hidden />;

export const PanelBody = ({ children, className }: PartProps) => (
  <div className={classes(styles.body, className)}>{children}</div>
);

export interface SectionProps {
  title: ReactNode;
  actions?: ReactNode;
  children: ReactNode;
  className?: string;
}

export const Section = ({ title, actions, children, className }: SectionProps) => (
  <section className={classes(styles.section, className)}>
    <div className={styles.sectionHead}>
      <h3>{title}</h3>
      {actions}
    </div>
    {children}
  </section>
);

export interface FormRowProps {
  label: ReactNode;
  hint?: ReactNode;
  children: ReactNode;
}

/**
 * Shows a label on the left and its controls on the right, or below the label if the section is narrow. The label isn't
 * connected to the controls, so each control needs its own name for screen readers.
 */
export const FormRow = ({ label, hint, children }: FormRowProps) => (
  <div className={styles.formRow}>
    <div>
      {label}
      {hint && <div className={styles.hint}>{hint}</div>}
    </div>
    <div className={styles.formControl}>{children}</div>
  </div>
);

interface DisclosureProps {
  title: ReactNode;
  children: ReactNode;
  onOpen?: () => void;
}

/** A section that the user can open and close. Its content is rendered only after the first opening, to save time. */
export function Disclosure({ title, children, onOpen }: DisclosureProps) {
  const [wasOpened, setOpened] = useState(false);
  const follow = ({ currentTarget }: SyntheticEvent<HTMLDetailsElement>) => {
    if (!currentTarget.open) return;
    setOpened(true);
    onOpen?.();
  };
  return (
    <details className={styles.disclosure} onToggle={follow}>
      <summary>{title}</summary>
      {wasOpened && <div>{children}</div>}
    </details>
  );
}
