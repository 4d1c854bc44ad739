import { useEffect, useState } from "react";
import { refusalOf } from "../../../../src/page-api/refusal";
import { apiClient, soonOrFailed } from "../../../state/server/api-client";
import { Confirmed } from "../../../state/server/confirmed";
import { LIST_LAG_MS } from "../../../state/server/list-lag";
import { useAnswer } from "../../../state/use-answer";
import { wait } from "../../../state/wait";
import { steadyNow } from "../../../state/when";
import { isTooLate } from "../../../trading/commands/press";
import {
  type AutomationSettings,
  areSame,
  type Edits,
  type FieldName,
  readAutomation,
  type WantedSettings,
  wantedBy,
} from "./automation-settings";

const ROUTE = "/api/whale/automatik";
/** Polling is needed because the user can also change the settings on another computer. */
const POLL_MS = 30_000;
const LOOK_LIMIT_MS = 4_000;

/** The settings from the last save, because the server may still return the former ones for some seconds. */
const saved = new Confirmed<AutomationSettings>();

const look = () =>
  saved.addTo(apiClient.get(ROUTE).then(readAutomation), (stored, changes) => changes.get(ROUTE) ?? stored);

type Saving =
  | { state: "idle" | "saving" | "saved" | "wrongInput" | "refused" | "changed" | "unsent" }
  /** No answer came. The next poll shows whether the settings were saved. */
  | { state: "unclear"; wanted: WantedSettings };

export function useAutomation() {
  const [edits, setEdits] = useState<Edits>({});
  const [saving, setSaving] = useState<Saving>({ state: "idle" });
  const isSaving = saving.state === "saving";

  /** The settings from the last save. They replace the answer to any poll that was sent earlier. */
  const [changed, setChanged] = useState<{ settings: AutomationSettings; at: number } | null>(null);
  const take = (settings: AutomationSettings) => setChanged({ settings, at: steadyNow() });
  const source = {
    everyMs: POLL_MS,
    restsHidden: true,
    ask: look,
    take: (stored: AutomationSettings) =>
      setSaving((last) => {
        if (last.state !== "unclear") return last;
        return { state: areSame(last.wanted, stored) ? "saved" : "unsent" };
      }),
  };
  const { value, askedAt, fault } = useAnswer("", isSaving ? null : source);
  const settings = changed && changed.at > (askedAt ?? 0) ? changed.settings : value;

  // Forget the typed numbers after saving, so that the fields show later changes from another computer.
  useEffect(() => {
    if (saving.state === "saved") setEdits({});
  }, [saving.state]);

  return {
    settings,
    /** True if the last poll failed. */
    isOld: fault !== null,
    edits,
    saving,
    edit(name: FieldName, text: string) {
      setEdits({ ...edits, [name]: text });
      setSaving({ state: "idle" });
    },
    /**
     * Saves the settings. `isOn` switches the automatic trading on or off. If `isOn` is undefined, the automatic
     * trading stays as it is. The server accepts only all settings at once, so those that the user hasn't changed are
     * loaded again first.
     */
    async save(isOn?: boolean) {
      const pressedAt = steadyNow();
      const shown = settings && wantedBy(settings, edits, isOn);
      if (!shown) return setSaving({ state: "wrongInput" });
      setSaving({ state: "saving" });
      const stored = await soonOrFailed(look(), LOOK_LIMIT_MS).catch(() => null);
      const wanted = (stored && wantedBy(stored, edits, isOn)) ?? shown;
      // These checks don't apply to switching off, because that must always be possible.
      if (isOn !== false) {
        if (!stored || isTooLate(pressedAt)) return setSaving({ state: "unsent" });
        if (!areSame(shown, wanted)) {
          take(stored);
          return setSaving({ state: "changed" });
        }
      }
      try {
        const confirmed = readAutomation(await apiClient.put(ROUTE, wanted));
        saved.note(ROUTE, confirmed);
        take(confirmed);
        setSaving({ state: "saved" });
      } catch (error) {
        if ((refusalOf(error)?.status ?? 500) < 500) return setSaving({ state: "refused" });
        // Wait until the server certainly returns the new settings if it has saved them.
        await wait(LIST_LAG_MS);
        setSaving({ state: "unclear", wanted });
      }
    },
  };
}
