import { useEffect, useRef, useState } from "react";
import { isRecord } from "../../../src/page-api/is-record";
import { refusalOf } from "../../../src/page-api/refusal";
import type { LocalSelfTestReport } from "../../../src/page-api/types";
import { apiClient } from "../../state/server/api-client";
import { wallNow } from "../../state/when";
import { currentLanguage, useT } from "../../texts";
import { Button, CopyButton, Dialog, Dot, Notice, Section, Spinner, type Tone } from "../../ui";
import type { ShellDialogProps } from "../shell-store";
import styles from "./SelfTestDialog.module.css";
import {
  type Check,
  type CheckStatus,
  checkFromHost,
  checkFromServer,
  type ServerSelfTestReport,
  selfTestReportText,
} from "./self-test";

const SELFTEST_STATUS_COLORS: Record<CheckStatus, Tone> = {
  ok: "success",
  warn: "warning",
  fail: "danger",
  uebersprungen: "neutral",
};

interface Result {
  server: ServerSelfTestReport | null;
  /** The text key of the error message. */
  serverError: string | null;
  local: LocalSelfTestReport | null;
}

const NOTHING: Result = { server: null, serverError: null, local: null };

export function SelfTestDialog({ open, onClose }: ShellDialogProps) {
  const t = useT();
  const [running, setRunning] = useState(false);
  const [result, setResult] = useState(NOTHING);
  const busy = useRef(false);

  const run = async () => {
    if (busy.current) return;
    busy.current = true;
    setRunning(true);
    setResult(NOTHING);
    setResult(await runBoth());
    setRunning(false);
    busy.current = false;
  };
  useEffect(() => void (open && run()), [open]);

  const server = result.server && checkFromServer(result.server);
  const serverError = result.serverError && t(result.serverError);
  const local = result.local && checkFromHost(result.local, t);
  return (
    <Dialog
      open={open}
      onClose={onClose}
      size="large"
      title={t("selftest.title")}
      subtitle={t("selftest.hint")}
      closeLabel={t("selftest.close")}
      footer={
        <>
          <CopyButton
            disabled={running || !(server || local)}
            text={() => selfTestReportText(t, new Date(wallNow()), server, serverError, local)}
            copied={t("selftest.copied")}
          >
            {t("selftest.copy")}
          </CopyButton>
          <Button variant="primary" disabled={running} onClick={() => void run()}>
            {t(running ? "selftest.running" : "selftest.run")}
          </Button>
        </>
      }
    >
      <Checks title={t("selftest.server")} check={server} error={serverError} running={running} />
      <Checks title={t("selftest.local")} check={local} error={null} running={running} />
    </Dialog>
  );
}

async function runBoth(): Promise<Result> {
  const language = currentLanguage() === "de" ? "de" : "en";
  const [server, local] = await Promise.allSettled([
    apiClient.get(`/api/connectors/selftest?lang=${language}`),
    window.terminal?.selftest.local() ?? Promise.reject(new Error("no self-test")),
  ]);
  const report =
    server.status === "fulfilled" && isReport(server.value) ? (server.value as ServerSelfTestReport) : null;
  return {
    server: report,
    serverError: report ? null : errorKey(server.status === "rejected" ? refusalOf(server.reason)?.status : undefined),
    local: local.status === "fulfilled" && isReport(local.value) ? (local.value as LocalSelfTestReport) : null,
  };
}

const isReport = (value: unknown) => isRecord(value) && Array.isArray(value.pruefungen);

function errorKey(status: number | undefined): string {
  if (status === 429) return "selftest.serverRateLimited";
  return status === 401 || status === 403 ? "selftest.serverAuth" : "selftest.serverError";
}

interface ChecksProps {
  title: string;
  check: Check | null;
  error: string | null;
  running: boolean;
}

function Checks({ title, check, error, running }: ChecksProps) {
  const t = useT();
  return (
    <Section title={check ? `${title} · ${t(`selftest.gesamt.${check.gesamt}`)}` : title}>
      {error && <Notice tone="danger">{error}</Notice>}
      {!error && !check && (running ? <Spinner label={t("selftest.running")} /> : "—")}
      <ul className={styles.rows}>
        {check?.rows.map((row) => (
          <li key={row.id}>
            <Dot tone={SELFTEST_STATUS_COLORS[row.status]} label={t(`selftest.status.${row.status}`)} />
            <div>
              {row.name} · <span className={styles.detail}>{row.detail}</span>
              {row.hint && <p className={styles.hint}>{row.hint}</p>}
            </div>
          </li>
        ))}
      </ul>
    </Section>
  );
}
