import { useEffect, useState } from "react";
import { refusalOf } from "../../../../src/page-api/refusal";
import { apiClient, soonOrFailed } from "../../../state/server/api-client";
import { useAnswer } from "../../../state/use-answer";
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
/** Another computer of the user may change them too. */
const POLL_MS = 30_000;
const LOOK_LIMIT_MS = 4_000;

const look = async () => readAutomation(await apiClient.get(ROUTE));

type Saving =
  | { state: "idle" | "saving" | "saved" | "wrongInput" | "refused" | "changed" | "unsent" }
  /** No answer: the next look at the server tells. */
  | { state: "unclear"; wanted: WantedSettings };

export function useAutomation() {
  const [edits, setEdits] = useState<Edits>({});
  const [saving, setSaving] = useState<Saving>({ state: "idle" });
  const isSaving = saving.state === "saving";

  /** What a change has brought; an answer from before it would take it back. */
  const [changed, setChanged] = useState<{ settings: AutomationSettings; at: number } | null>(null);
  const take = (settings: AutomationSettings) => setChanged({ settings, at: steadyNow() });
  const source = {
    everyMs: POLL_MS,
    restsHidden: true,
    ask: look,
    take: (stored: AutomationSettings) =>
      setSaving((last) => {
        if (last.state !== "unclear") return last;
        return { state: areSame(last.wanted, stored) ? "saved" : "refused" };
      }),
  };
  const { value, askedAt, fault } = useAnswer("", isSaving ? null : source);
  const settings = changed && changed.at > (askedAt ?? 0) ? changed.settings : value;

  // What is stored now may change elsewhere.
  useEffect(() => {
    if (saving.state === "saved") setEdits({});
  }, [saving.state]);

  return {
    settings,
    /** The last look at the server failed. */
    isOld: fault !== null,
    edits,
    saving,
    edit(name: FieldName, text: string) {
      setEdits({ ...edits, [name]: text });
      setSaving({ state: "idle" });
    },
    /** Without `isOn` the switch stays as it is. The server takes all settings at once: those that nobody typed are read anew. */
    async save(isOn?: boolean) {
      const pressedAt = steadyNow();
      const shown = settings && wantedBy(settings, edits, isOn);
      if (!shown) return setSaving({ state: "wrongInput" });
      setSaving({ state: "saving" });
      const stored = await soonOrFailed(look(), LOOK_LIMIT_MS).catch(() => null);
      const wanted = (stored && wantedBy(stored, edits, isOn)) ?? shown;
      // Getting out waits for nothing.
      if (isOn !== false) {
        if (!stored || isTooLate(pressedAt)) return setSaving({ state: "unsent" });
        if (!areSame(shown, wanted)) {
          take(stored);
          return setSaving({ state: "changed" });
        }
      }
      try {
        take(readAutomation(await apiClient.put(ROUTE, wanted)));
        setSaving({ state: "saved" });
      } catch (error) {
        const isRefused = (refusalOf(error)?.status ?? 500) < 500;
        setSaving(isRefused ? { state: "refused" } : { state: "unclear", wanted });
      }
    },
  };
}
