import { type ReactNode, type SyntheticEvent, useState } from "react";
import { Cut } from "./Cut";
import { classes } from "./classes";
import styles from "./Panel.module.css";

interface PartProps {
  children: ReactNode;
  className?: string;
}

/** The inside of a dock panel: header and toolbar keep their height, `PanelBody` takes the rest and scrolls. */
export const Panel = ({ children, className }: PartProps) => (
  <section className={classes(styles.panel, className)}>{children}</section>
);

export interface PanelHeaderProps {
  /** Only what the panel's tab doesn't say already. */
  title?: ReactNode;
  /** Grey text behind the title. */
  detail?: ReactNode;
  /** Controls at the right end. */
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

/** A strip of small controls; wraps when the panel is narrow. */
export const PanelToolbar = ({ label, children, className }: PartProps & { label: string }) => (
  <div role="toolbar" aria-label={label} className={classes(styles.toolbar, className)}>
    {children}
  </div>
);

/** Pushes what follows it in a toolbar to the right end. */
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
 * Words in a column on the left, controls beside them, below them where a section is narrow. The controls carry their own
 * names.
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
  open?: boolean;
  onOpen?: () => void;
}

/** A part that can be folded away. It is made when it is first opened: a list may hold thousands. */
export function Disclosure({ title, children, open = false, onOpen }: DisclosureProps) {
  const [wasOpened, setOpened] = useState(open);
  const follow = ({ currentTarget }: SyntheticEvent<HTMLDetailsElement>) => {
    if (!currentTarget.open) return;
    setOpened(true);
    onOpen?.();
  };
  return (
    <details className={styles.disclosure} open={open} onToggle={follow}>
      <summary>{title}</summary>
      {wasOpened && <div>{children}</div>}
    </details>
  );
}
