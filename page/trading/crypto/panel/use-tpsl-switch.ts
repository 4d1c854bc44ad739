import { useRef } from "react";
import { isRecord } from "../../../../src/page-api/is-record";
import { soonOrFailed } from "../../../state/server/api-client";
import { tpslSchalterApi } from "../../../state/server/tpsl-routes";
import { useTold } from "../../../state/use-answer";

export interface TpslSwitch {
  /** Null while it isn't known. */
  isOn: boolean | null;
  isBusy: boolean;
  /** The server was asked, and didn't say. */
  isUnread: boolean;
  /** It doesn't have what was pressed for. */
  hasFailed: boolean;
}

const UNKNOWN: TpslSwitch = { isOn: null, isBusy: false, isUnread: false, hasFailed: false };

/** Whether the server lets the stops of a pair grow with its position. `toggle` reads it anew after a failure. */
export function useTpslSwitch(pair: string): TpslSwitch & { toggle(): void } {
  const current = useRef({ read: () => {}, toggle: () => {} });
  const state = useTold(pair, UNKNOWN, (tell) => {
    let isOn: boolean | null = null;
    let isBusy = false;
    /** What was to be set and wasn't confirmed. */
    let unsaved: boolean | null = null;
    /** An answer to an older question says nothing about a newer one. */
    let latest = 0;
    const ask = async (request: Promise<{ aktiv: boolean }>): Promise<boolean> => {
      const own = ++latest;
      const answer: unknown = await request.catch(() => null);
      const known = isRecord(answer) && typeof answer.aktiv === "boolean" ? answer.aktiv : null;
      if (own !== latest) return true;
      isOn = known;
      tell({ isOn, isUnread: known === null, hasFailed: unsaved !== null && known !== unsaved });
      return known !== null;
    };
    const read = () => void ask(soonOrFailed(tpslSchalterApi.get(pair)));
    const toggle = async () => {
      if (isBusy) return;
      if (isOn === null) return read();
      const wanted = !isOn;
      unsaved = null;
      isBusy = true;
      tell({ isBusy, hasFailed: false });
      const isTaken = await ask(tpslSchalterApi.set(pair, wanted));
      if (!isTaken) unsaved = wanted;
      isBusy = false;
      tell({ isBusy });
      // It may have been set all the same, also for a view that came back to the pair meanwhile.
      if (!isTaken || latest < 0) current.current.read();
    };
    current.current = { read, toggle: () => void toggle() };
    read();
    return () => {
      latest = Number.NEGATIVE_INFINITY;
    };
  });
  return { ...state, toggle: () => current.current.toggle() };
}
