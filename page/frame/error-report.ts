import { apiClient } from "../state/server/api-client";
import { steadyNow, worldTime } from "../state/when";
import { redactedStart, redactForReport } from "./redact-for-report";

const MAX_TRACE = 2000;

let appVersion = "unknown";

export function learnAppVersion(): void {
  window.terminal?.app.getVersion().then(
    (version) => {
      if (typeof version === "string" && version) appVersion = version;
    },
    () => {},
  );
}

/** A component that fails is rendered again and again, so the same error is reported only once a day. */
const TELL_AGAIN_MS = 86_400_000;
const reportedAt = new Map<string, number>();

/** Sends a rendering error to the server, whichever error boundary has caught it. */
export function reportRenderError(error: unknown, componentStack: string | undefined): void {
  console.error(error);
  const { message, stack } = asError(error);
  const now = steadyNow();
  if (now - (reportedAt.get(message) ?? Number.NEGATIVE_INFINITY) < TELL_AGAIN_MS) return;
  reportedAt.set(message, now);
  const report = {
    error: redactForReport(message),
    stack: stack && redactedStart(stack, MAX_TRACE),
    componentStack: componentStack && redactedStart(componentStack, MAX_TRACE),
    version: appVersion,
    ts: new Date(worldTime()).toISOString(),
  };
  apiClient.post("/api/terminal-error", report).catch(() => {});
}

export const asError = (error: unknown): { message: string; stack?: string | undefined } =>
  error instanceof Error ? error : { message: String(error) };
