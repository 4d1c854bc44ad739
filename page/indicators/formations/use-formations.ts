import { useMemo, useState } from "react";
import { useAnswer } from "../../state/use-answer";
import { answerEntries, buildFormationModel } from "./formation-model";
import { type FormationSelection, remapFormationSelection } from "./formation-selection";
import type { FormationModel } from "./formation-types";
import { type FormationSource, fetchFormationen } from "./formations-route";

const POLL_MS = 60_000;
/** If the last answer is older than this, its patterns are no longer shown. */
const HOLDS_MS = 10 * POLL_MS;

interface Found {
  model: FormationModel;
  /** True if the server has searched this market for patterns, even if it found none. */
  hasData: boolean;
}

/** Loads the patterns that the server finds for a symbol, and holds the user's selection. */
export function useFormations(symbol: string, source: FormationSource | null) {
  const [selection, setSelection] = useState<FormationSelection>("aus");
  const { value, fault } = useAnswer<Found>(
    JSON.stringify([symbol, source]),
    source && {
      everyMs: POLL_MS,
      holdsMs: HOLDS_MS,
      restsHidden: true,
      ask: async () => {
        const answer = await fetchFormationen(symbol, source);
        return { model: buildFormationModel(symbol, answer), hasData: answerEntries(answer).length > 0 };
      },
      take: ({ model }) => setSelection((before) => remapFormationSelection(before, model.entries)),
    },
  );
  const model = useMemo(() => value?.model ?? buildFormationModel(symbol, null), [value, symbol]);
  const hasData = value?.hasData ?? (source !== null && fault === null);
  return { model, hasData, selection, setSelection };
}
