import { Component, type ErrorInfo, type ReactNode } from "react";
import { apiClient } from "../state/server/api-client";
import styles from "./ErrorBoundary.module.css";
import { redactedStart, redactForReport } from "./redact-for-report";

const MAX_TRACE = 2000;

let reportedAppVersion = "unknown";

interface State {
  hasError: boolean;
  error: string;
}

/** The last net under the page: an error while rendering ends here, not on a blank window. */
export class ErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { hasError: false, error: "" };

  static getDerivedStateFromError(error: unknown): State {
    const { message, stack } = asError(error);
    return { hasError: true, error: `${redactForReport(message)}\n${redactForReport(stack ?? "")}` };
  }

  override componentDidMount() {
    window.terminal?.app.getVersion().then(
      (version) => {
        if (typeof version === "string" && version) reportedAppVersion = version;
      },
      () => {},
    );
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    const { message, stack } = asError(error);
    const report = {
      error: redactForReport(message),
      stack: stack && redactedStart(stack, MAX_TRACE),
      componentStack: info.componentStack ? redactedStart(info.componentStack, MAX_TRACE) : undefined,
      version: reportedAppVersion,
      ts: new Date().toISOString(),
    };
    apiClient.post("/api/terminal-error", report).catch(() => {});
  }

  override render() {
    if (!this.state.hasError) return this.props.children;
    return (
      <main className={styles.page} role="alert">
        <h1>Terminal Fehler</h1>
        <p>Der Fehler wurde automatisch gemeldet.</p>
        <pre>{this.state.error}</pre>
        <button type="button" onClick={() => window.location.reload()}>
          Neu laden
        </button>
      </main>
    );
  }
}

const asError = (error: unknown): { message: string; stack?: string | undefined } =>
  error instanceof Error ? error : { message: String(error) };
