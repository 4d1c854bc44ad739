import { Component, type ReactNode } from "react";
import styles from "./ErrorBoundary.module.css";
import { asError } from "./error-report";
import { redactForReport } from "./redact-for-report";

interface State {
  hasError: boolean;
  error: string;
}

/** The outermost error boundary. It shows a rendering error instead of a blank window. */
export class ErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { hasError: false, error: "" };

  static getDerivedStateFromError(error: unknown): State {
    const { message, stack } = asError(error);
    return { hasError: true, error: `${redactForReport(message)}\n${redactForReport(stack ?? "")}` };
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
