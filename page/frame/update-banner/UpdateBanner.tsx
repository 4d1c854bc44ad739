import { CircleArrowUp, Download, RotateCw } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { TerminalUpdateStatus } from "../../../src/page-api/types";
import { useT } from "../../texts";
import { Button, Cut, Dot, Progress } from "../../ui";
import { loadDismissedUpdateVersions, saveDismissedUpdateVersions } from "./dismissed-versions";
import styles from "./UpdateBanner.module.css";

/** What the host's own updates have come to, as far as the user can do something about it. */
export function UpdateBanner() {
  const t = useT();
  const status = useUpdateStatus();
  const [dismissed, setDismissed] = useState(loadDismissedUpdateVersions);
  const [isBusy, setBusy] = useState(false);
  const run = async (action: () => Promise<void>) => {
    setBusy(true);
    await action();
    setBusy(false);
  };
  const version = status?.version ?? "";

  if (status?.state === "error")
    return (
      <div className={styles.error} role="status">
        <Dot tone="danger" /> {t("updateBanner.error")}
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
      <Bar title={t("updateBanner.available", { version })} text={t("updateBanner.availableBody")}>
        <Button variant="primary" icon={<Download />} busy={isBusy} onClick={() => run(download)}>
          {t("updateBanner.downloadButton")}
        </Button>
        <Button onClick={dismiss}>{t("updateBanner.dismiss")}</Button>
      </Bar>
    );
  }
  if (status?.state === "downloading") {
    const percent = Math.min(100, Math.max(0, Number.isFinite(status.percent) ? Number(status.percent) : 0));
    const text = t("updateBanner.downloadingProgress", { percent: Math.round(percent) });
    return (
      <Bar title={t("updateBanner.downloading", { version })} text={text}>
        <span className={styles.progress}>
          <Progress label={text} value={percent / 100} />
        </span>
        <span className={styles.percent}>{Math.round(percent)}%</span>
      </Bar>
    );
  }
  if (status?.state === "ready")
    return (
      <Bar title={t("updateBanner.ready", { version })} text={t("updateBanner.readyBody")}>
        <Button variant="primary" icon={<RotateCw />} busy={isBusy} onClick={() => run(install)}>
          {t("updateBanner.restartButton")}
        </Button>
      </Bar>
    );
  return null;
}

const Bar = ({ title, text, children }: { title: string; text: string; children: ReactNode }) => (
  <section className={styles.bar} aria-label={title}>
    <CircleArrowUp className={styles.icon} />
    <strong className={styles.title}>{title}</strong>
    <Cut className={styles.text}>{text}</Cut>
    {children}
  </section>
);

function useUpdateStatus(): TerminalUpdateStatus | null {
  const [status, setStatus] = useState<TerminalUpdateStatus | null>(null);
  useEffect(() => {
    const updater = window.terminal?.updater;
    if (!updater) return;
    // The answer may be older than what the host has told meanwhile.
    updater.get().then(
      (first) => setStatus((told) => told ?? first),
      () => {},
    );
    return updater.onStatus(setStatus);
  }, []);
  return status;
}

/** A failure comes back as a status. */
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
