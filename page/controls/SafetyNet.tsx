import { Component, type ReactNode } from "react";
import { useT } from "../texts";
import { ErrorState } from "../ui";

interface Props {
  children: ReactNode;
  /** Stands in for what failed; `again` puts that up anew. Without one: the error state that fills its place. */
  fallback?: (again: () => void) => ReactNode;
}

/** What was odd in an answer is mostly gone with the next one. */
const AGAIN_AFTER_MS = 300_000;

/**
 * Under a part of the page that can fail alone: it gives way to a small error state, and the rest goes on. Nobody may be
 * there to press "again", so it is put up anew from time to time.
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

/** For a place of one line. */
export const failedLine = (again: () => void) => <FailedPart again={again} inline />;

export function FailedPart({ again, inline }: { again: () => void; inline?: boolean }) {
  const t = useT();
  return (
    <ErrorState title={t("common.partFailed")} onRetry={again} retryLabel={t("common.tryAgain")} inline={inline} />
  );
}
