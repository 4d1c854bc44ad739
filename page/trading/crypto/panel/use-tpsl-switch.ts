import { useRef } from "react";
import { isRecord } from "../../../../src/page-api/is-record";
import { soonOrFailed } from "../../../state/server/api-client";
import { tpslSchalterApi } from "../../../state/server/tpsl-routes";
import { useReports } from "../../../state/use-answer";

export interface TpslSwitch {
  /** True if stops and targets grow with the position. Null while the server's setting for this isn't known. */
  isOn: boolean | null;
  isBusy: boolean;
  /** True if the server was asked, but its setting couldn't be read. */
  isUnread: boolean;
  /** True if the user's last change has failed, unless the server turned out to have the chosen setting anyway. */
  hasFailed: boolean;
}

const UNKNOWN: TpslSwitch = { isOn: null, isBusy: false, isUnread: false, hasFailed: false };

/**
 * Returns whether the server raises the amounts of the pair's stops and targets when the position grows. If that isn't
 * known, `toggle` only asks the server again.
 */
export function useTpslSwitch(pair: string): TpslSwitch & { toggle(): void } {
  const current = useRef({ read: () => {}, toggle: () => {} });
  const state = useReports(pair, UNKNOWN, (tell) => {
    let isOn: boolean | null = null;
    let isBusy = false;
    /** The setting that the user has chosen, if the server hasn't confirmed it. */
    let unsaved: boolean | null = null;
    /** The number of the last request. Answers to earlier requests are ignored. */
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
      // Read the setting again after an error, because the server may have changed it anyway. Also read it again if the
      // panel has shown another pair meanwhile (`latest` is then negative): if the panel shows this pair again now, it
      // may have read the setting before the server changed it.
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
