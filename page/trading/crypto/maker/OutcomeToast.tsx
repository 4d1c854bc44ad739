import { X } from "lucide-react";
import { useEffect, useState } from "react";
import { useConnections } from "../../../state/accounts/broker-store";
import { type Lookup, useT } from "../../../texts";
import { Badge, IconButton, plainNumber, useWindowSeen } from "../../../ui";
import { CommandsStore, isInTheWay, runningAt } from "../../commands/running-commands";
import { closePosition } from "../acts/close-position";
import { acknowledgeCommunityExchange } from "../risk/risk-acknowledgements";
import { useRiskGates } from "../risk/use-risk-gates";
import { ConfirmedButton } from "./ConfirmedButton";
import { placeOfRun, restRequest, takeCloseIntent } from "./immediate-close";
import styles from "./MakerToastStack.module.css";
import { dismissEnd, isUnknownEnd, needsOrderCheck, parseMakerRunKey } from "./maker-runs";
import { type MakerRunOutcome, UNDELIVERED_STOP } from "./run-types";
import { type PositionLeft, usePositionLeft } from "./use-position-left";
import { useRunNames } from "./use-run-names";

const FILLED_SHOWN_MS = 6000;

const TONES = { gefuellt: "success", teilgefuellt: "warning", nicht_gefuellt: "warning", fehler: "danger" } as const;

interface OutcomeToastProps {
  id: string;
  runKey: string;
  outcome: MakerRunOutcome;
}

export function OutcomeToast({ id, runKey, outcome }: OutcomeToastProps) {
  const t = useT();
  const names = useRunNames(runKey);
  const isSeen = useWindowSeen();
  const [isHovered, setHovered] = useState(false);
  const isClosing = CommandsStore((state) => isInTheWay(runningAt(state, placeOfRun(runKey)), "close"));
  /** True if the user wanted to close the whole position while this run was still opening or enlarging it. */
  const [wantsOut, setWantsOut] = useState(false);
  const { art, zeitMs } = outcome;
  const dismiss = () => dismissEnd(id);
  const { exchange } = parseMakerRunKey(runKey) ?? {};
  const tier = useConnections().find(({ id }) => id === placeOfRun(runKey).account)?.tier ?? null;
  const gates = useRiskGates({ exchange, exchangeName: names.account, tier, remembers: "page" });
  const closeNow = (rest: Parameters<typeof restRequest>[1] = outcome) => {
    const request = restRequest(runKey, rest);
    const place = "the notice of a run that has ended";
    if (request) closePosition(request, { place, panelId: "", gates, onLeave: dismiss });
  };
  useEffect(() => {
    // If another close of the position is still running, wait until it has ended.
    if (isClosing) return;
    const intent = takeCloseIntent(id, outcome);
    if (intent === "close") {
      // Don't ask again whether the user accepts an exchange that wasn't tested individually. The run could only start
      // after the user had accepted that.
      acknowledgeCommunityExchange(exchange ?? "");
      closeNow();
    }
    if (intent === "tell") setWantsOut(true);
  }, [id, zeitMs, isClosing]);

  const position = usePositionLeft(runKey, outcome, wantsOut);
  // Once the position is closed, a later position on this side has nothing to do with the run.
  if (wantsOut && position?.state === "closed") setWantsOut(false);
  const left = wantsOut ? null : position;
  const stillOpen = wantsOut && position?.state === "held" ? plainNumber(position.size) : null;
  const isAsking = wantsOut && position?.state === "asking";
  useEffect(() => {
    if (art !== "gefuellt" || isHovered || !isSeen || isClosing || isAsking || stillOpen) return;
    const timer = setTimeout(dismiss, FILLED_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [art, isHovered, isSeen, zeitMs, isClosing, isAsking, stillOpen]);

  const canClose = left?.state === "held" || left?.state === "unknown";
  const isClosed = left?.state === "closed";
  const mustCheck = needsOrderCheck(outcome);
  return (
    <div
      className={styles.toast}
      data-tone={isClosed ? "warning" : TONES[art]}
      role={art === "gefuellt" ? "status" : "alert"}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      <div className={styles.head}>
        <span className={styles.title}>{titleOf(t, outcome, names, left)}</span>
        <Badge>{names.account}</Badge>
        <IconButton size="small" label={t("makerLauf.quittieren")} icon={<X />} onClick={dismiss} />
      </div>
      <div>{isClosed ? t("makerLauf.positionZu") : reasonOf(t, outcome)}</div>
      {linesOf(t, outcome, left).map((line) => (
        <div key={line}>{line}</div>
      ))}
      {left && !isClosed && mustCheck && <div className={styles.warning}>{t("makerLauf.erstOrderPruefen")}</div>}
      {stillOpen && (
        <div className={styles.buttons}>
          <span className={styles.warning}>{t("makerLauf.seiteNochOffen", { menge: stillOpen })}</span>
          <ConfirmedButton
            label={t("makerLauf.sofort")}
            hint={t("makerLauf.sofortHint")}
            question={t("makerLauf.sicher", { menge: stillOpen })}
            disabled={isClosing}
            onConfirm={() => closeNow({ menge: stillOpen })}
          />
        </div>
      )}
      {canClose && !mustCheck && (
        <div className={styles.buttons}>
          <ConfirmedButton
            label={t("makerLauf.sofort")}
            hint={t("makerLauf.sofortHint")}
            question={t("makerLauf.sicher", { menge: stillToClose(outcome, left) })}
            disabled={isClosing}
            onConfirm={closeNow}
          />
        </div>
      )}
      {gates.dialogs}
    </div>
  );
}

function titleOf(
  t: Lookup,
  outcome: MakerRunOutcome,
  names: { symbol: string; seite: string },
  left: PositionLeft | null,
): string {
  if (left?.state === "closed") return t("makerLauf.ausPositionZu", names);
  const { art, aktion, gefuellt } = outcome;
  const isClose = aktion === "close";
  const values = { ...names, menge: outcome.auftrag ?? outcome.menge };
  if (art === "teilgefuellt") return t("makerLauf.ausTeilweise", { ...values, gefuellt: gefuellt ?? "—" });
  if (art === "gefuellt") return t(isClose ? "makerLauf.ausGefuelltZu" : "makerLauf.ausGefuelltAuf", values);
  // Only say that nothing was opened or closed if that is certain. Otherwise, use a neutral title. An order that is
  // still in the market can be filled while the notice is shown.
  if (isUnknownEnd(outcome) || (isClose ? left?.state !== "held" : outcome.orderOffen))
    return t(isClose ? "makerLauf.titelSchliessen" : "makerLauf.titelOeffnen", values);
  return t(isClose ? "makerLauf.ausNichtGeschlossen" : "makerLauf.ausNichtGeoeffnet", values);
}

function reasonOf(t: Lookup, { art, grund, text }: MakerRunOutcome): string {
  if (text === UNDELIVERED_STOP) return t("makerLauf.grund.storno_fehlgeschlagen");
  if (art === "fehler" && text) return text;
  const reason = t(`makerLauf.grund.${grund}`, grund);
  return art === "teilgefuellt" && text ? `${reason} (${text})` : reason;
}

function linesOf(t: Lookup, outcome: MakerRunOutcome, left: PositionLeft | null): string[] {
  const { art, aktion, orderOffen, schritte, menge, rest } = outcome;
  if (art === "gefuellt") return [];
  const isUnknown = isUnknownEnd(outcome);
  const lies = orderOffen && !isUnknown ? [t("makerLauf.orderLiegtNoch")] : [];
  if (left?.state === "closed") return left.size > 0 ? [t("makerLauf.anderePositionOffen"), ...lies] : lies;
  const open = stillToClose(outcome, left);
  if (art === "teilgefuellt") return [t("makerLauf.nochOffen", { rest: rest ? open : "—" }), ...lies];
  const { size = 0 } = left ?? {};
  const nothingDone =
    aktion === "open"
      ? t("makerLauf.keinePositionEroeffnet")
      : size === Number(menge)
        ? t("makerLauf.positionUnveraendert")
        : t("makerLauf.seiteNochOffen", { menge: plainNumber(size) });
  const after = schritte > 0 ? [t("makerLauf.nachSchritten", { n: schritte })] : [];
  const isKnown = !orderOffen && !isUnknown && (aktion === "open" || left?.state === "held");
  const line = [...lies, ...(isKnown ? [nothingDone] : []), ...after].join(" · ");
  return line ? [line] : [];
}

/**
 * Returns the amount that the run hasn't filled. For a close, returns at most the current size of the position, because
 * a target may have closed a part of the position after the run had ended.
 */
function stillToClose({ menge, rest = menge }: MakerRunOutcome, left: PositionLeft | null): string {
  return left?.state === "held" && left.size < Number(rest) ? plainNumber(left.size) : rest;
}
