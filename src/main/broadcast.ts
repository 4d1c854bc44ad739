import type { BrowserWindow } from "electron";
import type { PushChannel } from "../page-api/channels";
import type { BridgeLog } from "./log/bridge-log";
import { WiederholDrossel } from "./log/log-quiet";
import * as logger from "./log/logger";
import { messageOf } from "./log/message-of";

export type Broadcast = (channel: PushChannel, payload: unknown) => void;

/** These messages come many times a second. While there is no window to send them to, log that only once a minute. */
const HIGH_RATE: ReadonlySet<string> = new Set<PushChannel>([
  "terminal:bridge:tick-event",
  "terminal:bridge:positions-event",
  "terminal:bridge:account-event",
]);

/**
 * Creates the function that sends messages from the services to the page of the main window. This function never
 * throws.
 */
export function createBroadcast(getWindow: () => BrowserWindow | null, log: BridgeLog = logger): Broadcast {
  const dropped = new WiederholDrossel((line) => log.warn("broadcast", line));
  return (channel, payload) => {
    const window = getWindow();
    if (!window || window.isDestroyed()) {
      if (channel.startsWith("terminal:bridge:")) {
        const line = `${channel} DROPPED — kein Fenster (destroyed=${window ? true : null})`;
        if (HIGH_RATE.has(channel)) dropped.melde(channel, line);
        else log.warn("broadcast", line);
      }
      return;
    }
    if (channel === "terminal:bridge:state" || channel === "terminal:bridge:status")
      log.log("broadcast", channel, payload);
    try {
      window.webContents.send(channel, payload);
    } catch (failure) {
      log.error("broadcast", `${channel} send threw:`, messageOf(failure));
    }
  };
}
