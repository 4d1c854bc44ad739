/** What the bridge's modules need of the host's log. */
export interface BridgeLog {
  log(scope: string, ...parts: unknown[]): void;
  warn(scope: string, ...parts: unknown[]): void;
  error(scope: string, ...parts: unknown[]): void;
}
