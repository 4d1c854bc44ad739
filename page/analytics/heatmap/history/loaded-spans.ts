/** A time whose history is known, also when it holds nothing. */
export interface Span {
  /** ms */
  from: number;
  to: number;
}

export interface LoadedSpan extends Span {
  /** What lies between two records; a closer look needs finer ones. */
  stepMs: number;
}

/** The newest part of a time that no span covers; gaps up to `leastMs` don't count. */
export function missingSpan(loaded: readonly Span[], { from, to }: Span, leastMs: number): Span | null {
  let end = to;
  for (const span of [...loaded].sort((one, other) => other.to - one.to)) {
    if (span.to <= from) break;
    if (end - span.to > leastMs) return { from: Math.max(from, span.to), to: end };
    end = Math.min(end, span.from);
  }
  return end - from > leastMs ? { from, to: end } : null;
}

/** Joins it with those of its kind that it touches. */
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

/** What lies within a time. */
export const cutSpans = (loaded: readonly LoadedSpan[], { from, to }: Span): LoadedSpan[] =>
  loaded
    .map((span) => ({ ...span, from: Math.max(from, span.from), to: Math.min(to, span.to) }))
    .filter((span) => span.to > span.from);
