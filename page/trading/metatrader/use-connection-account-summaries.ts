import { useEffect, useState } from "react";
import { subscribeBridgeAnswers } from "../../state/accounts/bridge-data";
import { addAccountListener } from "../../state/prices/bridge-pushes";
import {
  type AccountSummaries,
  type ConnectionAccountSummary,
  mergeAccountSummaries,
  sameAccountSummaries,
  summaryOfPush,
} from "./account-summary-merge";

/** The money of every MetaTrader account, from the server's poll and from the bridge's fresher pushes. */
export function useConnectionAccountSummaries(): readonly ConnectionAccountSummary[] {
  const [list, setList] = useState<readonly ConnectionAccountSummary[]>([]);
  useEffect(() => {
    let summaries: AccountSummaries = new Map();
    const pushTimes = new Map<string, number>();
    const seenTimes = new Map<string, number>();
    const publish = (next: AccountSummaries) => {
      if (sameAccountSummaries(summaries, next)) return;
      summaries = next;
      setList([...next.values()]);
    };
    const ends = [
      subscribeBridgeAnswers(({ connections = [] }, { errorStreak }) => {
        publish(mergeAccountSummaries(summaries, connections, pushTimes, seenTimes, Date.now(), errorStreak === 0));
      }),
      addAccountListener((event) => {
        const id = event?.connection_id;
        const summary = id && summaryOfPush(event, summaries.get(id));
        if (!summary) return;
        pushTimes.set(id, Date.now());
        seenTimes.set(id, Date.now());
        publish(new Map(summaries).set(id, summary));
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return list;
}
