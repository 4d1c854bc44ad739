import { useEffect, useState } from "react";
import { startPoll } from "../../../state/poll";
import { apiClient, statusOf } from "../../../state/server/api-client";
import {
  type AutomationSettings,
  type Edits,
  type FieldName,
  isKept,
  readAutomation,
  type WantedSettings,
  wantedBy,
} from "./automation-settings";

const ROUTE = "/api/whale/automatik";
/** Another computer of the user may change them too. */
const POLL_MS = 30_000;

type Saving =
  | { state: "idle" | "saving" | "saved" | "wrongInput" | "refused" }
  /** No answer: the next look at the server tells. */
  | { state: "unclear"; wanted: WantedSettings };

export function useAutomation() {
  const [settings, setSettings] = useState<AutomationSettings | null>(null);
  /** The last look at the server failed. */
  const [isOld, setOld] = useState(false);
  const [edits, setEdits] = useState<Edits>({});
  const [saving, setSaving] = useState<Saving>({ state: "idle" });
  const isSaving = saving.state === "saving";

  const take = (stored: AutomationSettings) => {
    setSettings(stored);
    setOld(false);
  };
  // An answer from before a change would bring back what was changed: each change begins a new poll.
  useEffect(() => {
    if (isSaving) return;
    const poll = startPoll({
      everyMs: POLL_MS,
      ask: async () => readAutomation(await apiClient.get(ROUTE)),
      take: (stored) => {
        take(stored);
        setSaving((last) => {
          if (last.state !== "unclear") return last;
          return { state: isKept(last.wanted, stored) ? "saved" : "refused" };
        });
      },
      failed: () => setOld(true),
      restsHidden: true,
    });
    return poll.end;
  }, [isSaving]);

  // What is stored now may change elsewhere.
  useEffect(() => {
    if (saving.state === "saved") setEdits({});
  }, [saving.state]);

  return {
    settings,
    isOld,
    edits,
    saving,
    edit(name: FieldName, text: string) {
      setEdits({ ...edits, [name]: text });
      setSaving({ state: "idle" });
    },
    /** Always the whole form, also when only the switch was pressed. */
    async save(automatikAn: boolean) {
      const wanted = settings && wantedBy(settings, edits, automatikAn);
      if (!wanted) return setSaving({ state: "wrongInput" });
      setSaving({ state: "saving" });
      try {
        take(readAutomation(await apiClient.put(ROUTE, wanted)));
        setSaving({ state: "saved" });
      } catch (error) {
        const status = statusOf(error) ?? 0;
        setSaving(status >= 400 && status < 500 ? { state: "refused" } : { state: "unclear", wanted });
      }
    },
  };
}
