import { Component, type ReactNode } from "react";
import { useT } from "../texts";
import { ErrorState } from "../ui";

interface Props {
  children: ReactNode;
  /**
   * Returns what to show instead of the failed part. `again` renders the part again. Default: an error message with a
   * button that calls `again`.
   */
  fallback?: (again: () => void) => ReactNode;
}

/**
 * The wait before a failed part is rendered again. By then, newer data may have replaced the data that caused the
 * error.
 */
const AGAIN_AFTER_MS = 300_000;

/**
 * Catches errors of a part of the page, and shows a small error message in its place, while the rest of the page keeps
 * working. Renders the part again from time to time, because the user may not be there to press "again".
 */
export class SafetyNet extends Component<Props, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  private _timer: ReturnType<typeof setTimeout> | undefined;

  override componentDidCatch() {
    clearTimeout(this._timer);
    this._timer = setTimeout(this._again, AGAIN_AFTER_MS);
  }

  override componentWillUnmount() {
    clearTimeout(this._timer);
  }

  private readonly _again = () => {
    clearTimeout(this._timer);
    this.setState({ failed: false });
  };

  override render() {
    const { children, fallback = filled } = this.props;
    return this.state.failed ? fallback(this._again) : children;
  }
}

const filled = (again: () => void) => <FailedPart again={again} />;

/** A `fallback` for places with room for only one line. */
export const failedLine = (again: () => void) => <FailedPart again={again} inline />;

export function FailedPart({ again, inline }: { again: () => void; inline?: boolean }) {
  const t = useT();
  return (
    <ErrorState title={t("common.partFailed")} onRetry={again} retryLabel={t("common.tryAgain")} inline={inline} />
  );
}
