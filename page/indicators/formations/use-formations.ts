import { useMemo, useState } from "react";
import { useAnswer } from "../../state/use-answer";
import { answerEntries, buildFormationModel } from "./formation-model";
import { type FormationSelection, remapFormationSelection } from "./formation-selection";
import type { FormationModel } from "./formation-types";
import { type FormationSource, fetchFormationen } from "./formations-route";

const POLL_MS = 60_000;
/** Older patterns are no longer those of now. */
const HOLDS_MS = 10 * POLL_MS;

interface Found {
  model: FormationModel;
  /** The server has looked for patterns here, whether it found any or not. */
  hasData: boolean;
}

/** The patterns that the server finds for a symbol, and which of them the user wants to see. */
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
