const receivers = new Set<symbol>();

/** An order panel that runs quick trades says so while it is mounted; answers the function that takes it back. */
export function registerQuickTradeReceiver(): () => void {
  const receiver = Symbol();
  receivers.add(receiver);
  return () => void receivers.delete(receiver);
}

export const hasQuickTradeReceiver = (): boolean => receivers.size > 0;
