import { useEffect, useState } from "react";
import { startPoll } from "../../state/poll";
import { answerEntries, buildFormationModel } from "./formation-model";
import { type FormationSelection, remapFormationSelection } from "./formation-selection";
import type { FormationModel } from "./formation-types";
import { type FormationSource, fetchFormationen } from "./formations-route";

const POLL_MS = 60_000;
/** In a row; after them the patterns are no longer those of now. */
const MAX_FAILURES = 10;

interface Found {
  model: FormationModel;
  /** The server has looked for patterns here, whether it found any or not. */
  hasData: boolean;
}

const nothing = (symbol: string, hasData: boolean): Found => ({
  model: buildFormationModel(symbol, null),
  hasData,
});

/** The patterns that the server finds for a symbol, and which of them the user wants to see. */
export function useFormations(symbol: string, source: FormationSource | null) {
  const [found, setFound] = useState(() => nothing(symbol, true));
  const [selection, setSelection] = useState<FormationSelection>("aus");
  const { source: name, broker } = source ?? {};
  useEffect(() => {
    setFound(nothing(symbol, Boolean(name)));
    if (!name) return;
    const poll = startPoll({
      everyMs: POLL_MS,
      // Without a network the patterns grow old, and only failures take them away.
      worksOffline: true,
      ask: async () => {
        const answer = await fetchFormationen(symbol, { source: name, ...(broker ? { broker } : {}) });
        return { model: buildFormationModel(symbol, answer), hasData: answerEntries(answer).length > 0 };
      },
      take: (answer) => {
        setFound(answer);
        setSelection((before) => remapFormationSelection(before, answer.model.entries));
      },
      failed: (_, failures) => failures >= MAX_FAILURES && setFound(nothing(symbol, false)),
      restsHidden: true,
    });
    return () => poll.end();
  }, [symbol, name, broker]);
  return { ...found, selection, setSelection };
}
