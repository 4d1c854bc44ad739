/** A period of time, in ms. */
export interface Span {
  from: number;
  to: number;
}

export interface LoadedSpan extends Span {
  /** The interval between the loaded order books, in ms. When the user zooms in, a shorter interval may be needed. */
  stepMs: number;
}

/** Returns the newest gap in the loaded data between `from` and `to`, or null. Gaps up to `leastMs` are ignored. */
export function missingSpan(loaded: readonly Span[], { from, to }: Span, leastMs: number): Span | null {
  let end = to;
  for (const span of [...loaded].sort((one, other) => other.to - one.to)) {
    if (span.to <= from) break;
    if (end - span.to > leastMs) return { from: Math.max(from, span.to), to: end };
    end = Math.min(end, span.from);
  }
  return end - from > leastMs ? { from, to: end } : null;
}

/** Adds a loaded period. If it touches other loaded periods with the same step, they are merged into one. */
export function withSpan(loaded: readonly LoadedSpan[], span: LoadedSpan): LoadedSpan[] {
  const touches = ({ from, to, stepMs }: LoadedSpan) => stepMs === span.stepMs && from <= span.to && to >= span.from;
  const joined = [span, ...loaded.filter(touches)];
  return [
    ...loaded.filter((other) => !touches(other)),
    {
      ...span,
      from: Math.min(...joined.map(({ from }) => from)),
      to: Math.max(...joined.map(({ to }) => to)),
    },
  ];
}

/** Returns the parts of the loaded spans that are within a period. */
export const cutSpans = (loaded: readonly LoadedSpan[], { from, to }: Span): LoadedSpan[] =>
  loaded
    .map((span) => ({ ...span, from: Math.max(from, span.from), to: Math.min(to, span.to) }))
    .filter((span) => span.to > span.from);
