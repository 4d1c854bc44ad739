/*
 * Takes a request to close a position and carries it out through the chart's desk. The request is
 * first matched with the positions on view, then passes the community gate, and is matched again
 * right before sending, since the position may have changed meanwhile. The caller learns at once
 * only whether the chart takes the request; later failures are recorded under the maker run key.
 */
import { t } from "../../texts";
import { asksUnseen } from "../commands/ask-first";
import { CommandsStore, isInTheWay, runningAt } from "../commands/running-commands";
import type { CloseRequest } from "../crypto/maker/close-requests";
import { makerRunKey, recordMakerFailure } from "../crypto/maker/maker-runs";
import { MakerEntryStore } from "../crypto/maker-store";
import { mayRunToClose } from "../crypto/order-rules";
import { ruleOf } from "../crypto/pair/kept-rules";
import { accountOf } from "../crypto/sending/exchange-commands";
import type { ChartDesk } from "./chart-desk";
import { resolveCloseRequest } from "./close-requests";
import { sendClose } from "./send-action";

/** Closes a position of the chart's pair for whoever asked. Answers whether the chart takes the request. */
export function closeOnChart(desk: ChartDesk, request: CloseRequest): boolean {
  const asked = resolve(desk, request);
  // Answering false happens before anything is recorded or sent.
  if (!asked || desk.hasEnded) return false;
  const { holdSide, menge, cTime } = asked;
  const place = { account: accountOf(request.exchange), symbol: request.symbol, side: holdSide };
  if (asksUnseen(desk.place.panelId, place)) return false;
  const key = makerRunKey(request.exchange, request.symbol, holdSide);
  // Read once per request, so changing the setting while the gate is open doesn't affect this
  // close. `sofort` overrules the setting.
  const aktiv = MakerEntryStore.getState().e.aktivSchliessen && !request.sofort;
  // Whoever asked may have taken its own notice away: that nothing was closed must stand somewhere.
  const note = (text: string, size = menge) => recordMakerFailure(key, text, "close", size, cTime);
  const fail = (text: string, size = menge) => {
    note(text, size);
    desk.say(text);
  };

  const close = async (isWanted = false): Promise<void> => {
    if (desk.hasEnded) return fail(t("chartHandel.kontextGewechselt"));
    // The opening time found at first is pinned here, so a later position on the same side with
    // another `cTime` isn't closed by mistake. The amount is worked out anew: if none was
    // requested and the position grew from 0.3 to 0.5, 0.5 is closed.
    const now = resolve(desk, { ...request, cTime: cTime ?? null });
    if (!now) return fail(t("chartHandel.positionGeaendert"));
    const rule = ruleOf(request.exchange, request.symbol, "futures");
    const asMaker = mayRunToClose(rule) && aktiv;
    // Whatever else the chart is sending: who wants out doesn't wait for it.
    if (isInTheWay(runningAt(CommandsStore.getState(), place), "close"))
      return fail(t("chartHandel.beschaeftigt"), now.menge);
    // The callback starts `close` over with `isWanted` set, so a repeated attempt passes all the
    // checks above again.
    const road = desk.road(() => void close(true), isWanted);
    const { menge, available } = now;
    const outcome = await sendClose(road, rule, { seite: holdSide, menge, available, cTime, asMaker });
    if (outcome?.result === "refused" || outcome?.result === "unsent") note(outcome.message, now.menge);
    desk.refresh();
  };
  // Declining closes nothing, but still leaves a record for whoever asked.
  desk.view().gates.withCommunityAck(
    () => void close(),
    () => note(t("chartHandel.abgebrochen")),
  );
  // True means that the request was taken, not that the position is closed; the gate or the
  // sending may still be pending.
  return true;
}

function resolve(desk: ChartDesk, request: CloseRequest) {
  const { exchange, pair } = desk.place;
  // Positions that aren't loaded count as none, so the request is turned down.
  const positionen = desk.view().positions() ?? [];
  return resolveCloseRequest(request, { exchangeId: exchange, exSym: pair, positionen });
}
