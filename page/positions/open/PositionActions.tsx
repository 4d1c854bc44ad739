import { Check, Cloud, X } from "lucide-react";
import { type Ref, type RefObject, useEffect, useRef, useState } from "react";
import { MoreActions } from "../../controls/MoreActions";
import { useNameOfAccount } from "../../state/accounts/account-name";
import { useConnections } from "../../state/accounts/broker-store";
import { isLocalOrCrypto } from "../../state/accounts/connection-rules";
import { type MtPosition, ticketKey } from "../../state/accounts/mt-position";
import { finestLot } from "../../state/accounts/symbols/symbol-maths";
import { knownSymbolRecord, symbolTerms } from "../../state/accounts/symbols/symbol-records";
import { useT } from "../../texts";
import { type CommandAction, CommandsStore, isInTheWay, runningAt } from "../../trading/commands/running-commands";
import { isVolumeOutdated, PartClosesStore } from "../../trading/metatrader/sending/part-closes";
import { Button, classes, formatLots, MONEY, NumberField, numberText } from "../../ui";
import { PositionNoteEditor } from "../notes/PositionNoteEditor";
import styles from "./PositionActions.module.css";
import type { PositionDesk } from "./position-desk";
import { halfOf } from "./position-rules";

interface PositionActionsProps {
  row: MtPosition;
  desk: PositionDesk;
  /** True if there is only room for small buttons, with an icon instead of the word "close". */
  isCompact: boolean;
  /** True if only the buttons for a full or partial close fit into the row. The other actions are in a popover. */
  isTiny: boolean;
  /** True if side and volume aren't visible. The trading buttons are then disabled, because the user must see both. */
  isBlind: boolean;
  /** Gets the element around the buttons. In a wide row, not used while a text field replaces the buttons. */
  ref: Ref<HTMLSpanElement>;
}

/** Shows the buttons of one position. While a command for the position is running, conflicting buttons are disabled. */
export function PositionActions({ row, desk, isCompact, isTiny, isBlind, ref }: PositionActionsProps) {
  const t = useT();
  const { ticket, connectionId, symbol, type, volume, openPrice, currentPrice } = row;
  const key = ticketKey(connectionId, ticket ?? "");
  const running = CommandsStore((state) => runningAt(state, { account: connectionId, ticket: ticket ?? "" }));
  const isOutdated = PartClosesStore((state) => isVolumeOutdated(state, key, volume));
  const isEditing = desk.state(({ editing }) => editing === key);
  const { halfButton, isByKey } = useFocusBack(isEditing);
  const connections = useConnections();
  const accountName = useNameOfAccount(connectionId, row.broker ?? connectionId);
  if (isEditing)
    return (
      // In a narrow row, the text field needs more space than the buttons, so the column must get wider.
      <span
        ref={isTiny ? ref : undefined}
        className={classes(styles.actions, isTiny ? styles.tinyPart : styles.part)}
        onPointerDown={() => {
          isByKey.current = false;
        }}
      >
        <PartialClose row={row} desk={desk} isRunning={isInTheWay(running, "part")} isLocked={isOutdated || isBlind} />
      </span>
    );

  const connection = connections.find(({ id }) => id === connectionId);
  const isRelayed = !isLocalOrCrypto(connection);
  // The cloud marks an account that is connected through the server. In a narrow row, only the tooltip says so.
  const cloud = isRelayed && !isCompact && <Cloud />;
  const lacksCloud = !isRelayed && !isCompact && styles.cloudless;
  const isLockedFor = (action: CommandAction) => ticket === null || isInTheWay(running, action) || isBlind;
  const size = [type?.toUpperCase(), volume !== null && formatLots(volume)].filter(Boolean).join(" ");
  const name = [symbol, size, accountName].filter(Boolean).join(" · ");
  const hasPrices = openPrice !== null && currentPrice !== null;
  const tip = (ofRelayed: string, own: string) => t(isBlind ? "trade.panelTooSmall" : isRelayed ? ofRelayed : own);
  const modifyTip = (own: string) => tip("positions.modifyViaServerHint", own);
  const note = symbol && (
    <PositionNoteEditor
      klein
      quelle={connection?.platform === "mt4" ? "mt4" : "mt5"}
      kontoId={connectionId}
      symbol={symbol}
      seite={type === "buy" ? "long" : type === "sell" ? "short" : "unbekannt"}
    />
  );
  const half = (
    <Button
      ref={halfButton}
      size="small"
      className={classes(lacksCloud)}
      title={modifyTip("positions.tipPartial")}
      aria-label={`½: ${name}`}
      disabled={isLockedFor("part") || isOutdated || !volume || volume <= 0}
      onClick={({ detail }) => {
        isByKey.current = detail === 0;
        desk.edit(key);
      }}
      {...MONEY}
    >
      {cloud}½
    </Button>
  );
  const stops = (
    <>
      <Button
        size="small"
        title={modifyTip("positions.tipBreakeven")}
        aria-label={`BE: ${name}`}
        disabled={isLockedFor("modify") || !hasPrices}
        onClick={() => void desk.breakEven(row)}
        {...MONEY}
      >
        BE
      </Button>
      <Button
        size="small"
        title={modifyTip("positions.tipSlPlus")}
        aria-label={`SL+: ${name}`}
        disabled={isLockedFor("modify") || !hasPrices}
        onClick={() => void desk.secureProfit(row)}
        {...MONEY}
      >
        SL+
      </Button>
    </>
  );
  return (
    <span ref={ref} className={classes(styles.actions, isCompact && styles.compact)}>
      {isTiny ? (
        <MoreActions name={name}>
          {stops}
          {note}
        </MoreActions>
      ) : (
        note
      )}
      {half}
      {!isTiny && stops}
      <Button
        size="small"
        variant="danger"
        className={classes(styles.close, lacksCloud)}
        title={`${name}: ${tip("positions.closeViaServerHint", "positions.tipClose")}`}
        aria-label={`${t("positions.close")}: ${name}`}
        disabled={isLockedFor("close")}
        busy={running?.action === "close"}
        onClick={() => void desk.close(row)}
      >
        {isCompact ? (
          <X />
        ) : (
          <>
            {cloud}
            {t("positions.close")}
          </>
        )}
      </Button>
    </span>
  );
}

interface FocusBack {
  halfButton: RefObject<HTMLButtonElement | null>;
  /** Set this to true if a key opens the text field, and to false at every mouse press. */
  isByKey: RefObject<boolean>;
}

/**
 * While the user types the size for a partial close, a text field replaces the ½ button. If the user only uses keys, the
 * button gets the focus back as soon as it is enabled: a running command disables it. After a mouse press, the button
 * must not get the focus, because two accidental key presses would then close another part.
 */
function useFocusBack(isEditing: boolean): FocusBack {
  const halfButton = useRef<HTMLButtonElement>(null);
  const isByKey = useRef(false);
  useEffect(() => {
    if (isEditing || !isByKey.current) return;
    const hasNoFocus = document.activeElement === document.body;
    if (hasNoFocus && halfButton.current?.disabled !== false) return;
    if (hasNoFocus) halfButton.current?.focus({ preventScroll: true });
    isByKey.current = false;
  });
  return { halfButton, isByKey };
}

interface PartialCloseProps {
  row: MtPosition;
  desk: PositionDesk;
  isRunning: boolean;
  isLocked: boolean;
}

function PartialClose({ row, desk, isRunning, isLocked }: PartialCloseProps) {
  const t = useT();
  const { connectionId, symbol, volume } = row;
  const { likelyStep } = symbolTerms(knownSymbolRecord(connectionId, symbol ?? ""), symbol ?? "", connectionId);
  const [lot, setLot] = useState(() => halfOf(volume, likelyStep));
  const run = () => void desk.closePart(row, Number(lot));
  return (
    <>
      {/* Keep ✓ on the left. The close button appears on the right, so a double click on ✓ can't close everything. */}
      <Button
        size="small"
        variant="danger"
        title={t("positions.tipPartialConfirm")}
        aria-label={t("positions.tipPartialConfirm")}
        disabled={isLocked || !(Number(lot) > 0)}
        busy={isRunning}
        onClick={run}
      >
        <Check />
      </Button>
      <Button
        size="small"
        title={t("positions.tipCancel")}
        aria-label={t("positions.tipCancel")}
        disabled={isRunning}
        onClick={() => desk.edit(null)}
      >
        <X />
      </Button>
      <NumberField
        hideLabel
        label={t("positions.partialLot")}
        className={styles.lot}
        value={lot}
        onChange={(typed) => setLot(numberText(typed))}
        step={finestLot(likelyStep)}
        min={0}
        // As in the order ticket, refuse "1.000" shares, because it can also mean a thousand.
        decimals={likelyStep >= 1 ? 2 : undefined}
        disabled={isRunning}
        autoFocus
        onKeyDown={(event) => {
          if (event.key === "Enter") run();
          if (event.key === "Escape") desk.edit(null);
        }}
      />
    </>
  );
}
