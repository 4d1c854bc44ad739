import { useNameOfAccount } from "../../../state/accounts/account-name";
import { useT } from "../../../texts";
import { accountOf } from "../sending/exchange-commands";
import { parseMakerRunKey } from "./maker-runs";

/** Returns the names of a maker run's pair, side and account, for texts. */
export function useRunNames(runKey: string): { symbol: string; seite: string; account: string } {
  const t = useT();
  const run = parseMakerRunKey(runKey);
  const account = useNameOfAccount(run && accountOf(run.exchange), run?.exchange ?? "—");
  return { symbol: run?.symbol ?? "—", seite: run ? t(`makerLauf.seite.${run.seite}`) : "—", account };
}
