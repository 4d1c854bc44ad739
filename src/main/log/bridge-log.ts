/** The part of the main process's log that the bridge modules use. */
export interface BridgeLog {
  log(scope: string, ...parts: unknown[]): void;
  warn(scope: string, ...parts: unknown[]): void;
  error(scope: string, ...parts: unknown[]): void;
}
