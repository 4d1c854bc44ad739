import type { BrowserWindow } from "electron";
import type { PushChannel } from "../page-api/channels";
import { error, log, warn } from "./logger";
import { messageOf } from "./message-of";

export type Broadcast = (channel: PushChannel, payload: unknown) => void;

/** The one road by which services push to the main window's page. It never throws. */
export function createBroadcast(getWindow: () => BrowserWindow | null): Broadcast {
  return (channel, payload) => {
    const window = getWindow();
    if (!window || window.isDestroyed()) {
      if (channel.startsWith("terminal:bridge:")) {
        warn("broadcast", `${channel} DROPPED — kein Fenster (destroyed=${window ? true : null})`);
      }
      return;
    }
    // Ticks, positions and account figures come far too often for a line each.
    if (channel === "terminal:bridge:state" || channel === "terminal:bridge:status") log("broadcast", channel, payload);
    try {
      window.webContents.send(channel, payload);
    } catch (failure) {
      error("broadcast", `${channel} send threw:`, messageOf(failure));
    }
  };
}
