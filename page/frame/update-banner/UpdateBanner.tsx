import { CircleArrowUp, Download, RotateCw } from "lucide-react";
import { type ReactNode, useState } from "react";
import { readTexts, writeText } from "../../state/storage/local-storage";
import { useT } from "../../texts";
import { Button, Cut, classes, Dot, Popover, Progress } from "../../ui";
import styles from "./UpdateBanner.module.css";
import { useUpdateStatus } from "./use-update-status";

interface Props {
  /**
   * "streifen" is a strip across the window. "leiste" is a button in the toolbar with a pop-up. Use "leiste" where
   * order buttons are on the screen, because a strip would move them under the pointer when it appears.
   */
  ort?: "streifen" | "leiste";
}

/** Shows the state of a program update, if the user can do something about it. */
export function UpdateBanner({ ort = "streifen" }: Props) {
  const t = useT();
  const { status, isCheckedAgain } = useUpdateStatus();
  const [dismissed, setDismissed] = useState(loadDismissedUpdateVersions);
  const [isBusy, setBusy] = useState(false);
  const run = async (action: () => Promise<void>) => {
    setBusy(true);
    await action();
    setBusy(false);
  };
  const version = status?.version ?? "";
  const Form = ort === "leiste" ? ToolbarForm : StripForm;

  if (status?.state === "error")
    return (
      <div className={classes(styles.error, ort === "streifen" && styles.wide)} role="status">
        <Dot tone="danger" /> <Cut>{t("updateBanner.error")}</Cut>
      </div>
    );
  if (status?.state === "available" && !dismissed.has(version)) {
    const dismiss = () => {
      if (version === "") return;
      const versions = new Set(dismissed).add(version);
      setDismissed(versions);
      saveDismissedUpdateVersions(versions);
    };
    return (
      <Form title={t("updateBanner.available", { version })} text={t("updateBanner.availableBody")}>
        <Button variant="primary" icon={<Download />} busy={isBusy} onClick={() => run(download)}>
          {t("updateBanner.downloadButton")}
        </Button>
        <Button onClick={dismiss}>{t("updateBanner.dismiss")}</Button>
      </Form>
    );
  }
  if (status?.state === "downloading") {
    const percent = Math.min(100, Math.max(0, Number.isFinite(status.percent) ? Number(status.percent) : 0));
    const text = t("updateBanner.downloadingProgress", { percent: Math.round(percent) });
    return (
      <Form title={t("updateBanner.downloading", { version })} text={text}>
        <span className={styles.progress}>
          <Progress label={text} value={percent / 100} />
        </span>
        <span className={styles.percent}>{Math.round(percent)}%</span>
      </Form>
    );
  }
  if (status?.state === "ready")
    return (
      <Form title={t("updateBanner.ready", { version })} text={t("updateBanner.readyBody")}>
        <Button variant="primary" icon={<RotateCw />} busy={isBusy || isCheckedAgain} onClick={() => run(install)}>
          {t("updateBanner.restartButton")}
        </Button>
      </Form>
    );
  return null;
}

interface FormProps {
  title: string;
  text: string;
  children: ReactNode;
}

const StripForm = ({ title, text, children }: FormProps) => (
  <section className={styles.strip} aria-label={title}>
    <CircleArrowUp className={styles.icon} />
    <strong className={styles.title}>{title}</strong>
    <Cut className={styles.text}>{text}</Cut>
    {children}
  </section>
);

const ToolbarForm = ({ title, text, children }: FormProps) => (
  <Popover
    label={title}
    trigger={
      <Button className={styles.line} icon={<CircleArrowUp className={styles.icon} />} title={title}>
        <span className={styles.lineTitle}>{title}</span>
      </Button>
    }
  >
    <strong>{title}</strong>
    <p className={styles.details}>{text}</p>
    <div className={styles.actions}>{children}</div>
  </Popover>
);

/** Ignores errors, because the main process reports them as a status. */
const download = async (): Promise<void> => {
  await window.terminal?.updater.check().catch(() => {});
};

async function install(): Promise<void> {
  try {
    const answer = await window.terminal?.updater.install();
    if (answer && !answer.ok) console.warn("[updater] install failed:", answer.error);
  } catch (error) {
    console.warn("[updater] install threw:", error);
  }
}

const DISMISSED_KEY = "brantel-terminal-dismissed-update-versions";

const loadDismissedUpdateVersions = (): ReadonlySet<string> => readTexts(DISMISSED_KEY);

const saveDismissedUpdateVersions = (versions: ReadonlySet<string>): void =>
  void writeText(DISMISSED_KEY, JSON.stringify([...versions]));
