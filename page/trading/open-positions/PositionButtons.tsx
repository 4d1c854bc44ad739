import { PencilLine, X } from "lucide-react";
import { type Ref, useState } from "react";
import { MoreActions } from "../../controls/MoreActions";
import { usePanelFits } from "../../controls/panel-fit";
import { useNameOfAccount } from "../../state/accounts/account-name";
import { openNote } from "../../state/notes/note-desk";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { useT } from "../../texts";
import { Button, IconButton, MONEY } from "../../ui";
import { PositionStops } from "../chart-trading/PositionStops";
import { CommandsStore, isInTheWay, runningAt } from "../commands/running-commands";
import { accountOf } from "../crypto/sending/exchange-commands";
import type { Share } from "./CloseQuestion";
import styles from "./Section.module.css";

interface Props {
  exchange: string;
  position: CryptoPosition;
  /** True in a very narrow table: only the buttons for closing are in the row, and the others are in a popover. */
  isTiny: boolean;
  /** Gets the element around the buttons. */
  ref: Ref<HTMLSpanElement>;
  onAsk: (share: Share) => void;
}

/** The buttons of a position's row. None of them acts at once: closing asks first, and the others open dialogs. */
export function PositionButtons({ exchange, position, isTiny, ref, onAsk }: Props) {
  const t = useT();
  const { symbol, holdSide, available } = position;
  const place = { account: accountOf(exchange), symbol, side: holdSide };
  const isClosing = CommandsStore((state) => isInTheWay(runningAt(state, place), "close"));
  const [isSettingStops, setSettingStops] = useState(false);
  const hasRoom = usePanelFits();
  const isOff = !hasRoom || isClosing || !(available > 0);
  const tip = (own: string) => t(!hasRoom ? "trade.panelTooSmall" : available <= 0 ? "chart.positionHeld" : own);
  const note = (
    <IconButton
      size="small"
      icon={<PencilLine />}
      label={t("positions.notizTitel")}
      onClick={() => openNote({ quelle: "bitget-futures", kontoId: exchange, symbol, seite: holdSide })}
    />
  );
  const stops = (
    <Button size="small" title={t("positions.kryptoSlTpTitel")} onClick={() => setSettingStops(true)}>
      SL/TP
    </Button>
  );
  const accountName = useNameOfAccount(place.account, exchange);
  const name = `${symbol} · ${holdSide.toUpperCase()} · ${accountName}`;
  return (
    <span ref={ref} className={styles.buttons}>
      {isTiny ? (
        <MoreActions name={name}>
          {stops}
          {note}
        </MoreActions>
      ) : (
        note
      )}
      <Button
        size="small"
        title={tip("positions.kryptoHalbTitel")}
        aria-label={`½: ${name}`}
        disabled={isOff}
        onClick={() => onAsk(0.5)}
        {...MONEY}
      >
        ½
      </Button>
      <Button
        size="small"
        variant="danger"
        title={tip("positions.kryptoGanzTitel")}
        aria-label={`${t("positions.close")}: ${name}`}
        disabled={isOff}
        busy={isClosing}
        onClick={() => onAsk(1)}
      >
        <X />
      </Button>
      {!isTiny && stops}
      {isSettingStops && (
        <PositionStops exchange={exchange} position={position} onClose={() => setSettingStops(false)} />
      )}
    </span>
  );
}
