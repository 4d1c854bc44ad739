import { ChevronDown, ChevronRight, X } from "lucide-react";
import { useState } from "react";
import { useT } from "../../../texts";
import { Button, classes, formatSize, gainClass, IconButton } from "../../../ui";
import styles from "./TranchenList.module.css";

/** One entry of a position (a fill that opened or enlarged the position), shown like a position of its own. */
export interface TrancheItem {
  id: string;
  seite: "long" | "short";
  /** The number of coins. */
  menge: number;
  label: string;
  wert?: { text: string; positiv: boolean };
  /** The tooltip of the button that closes this entry. */
  title: string;
}

/** The part of a position for which the exchange's history shows no purchase or sale. */
export interface TrancheGap {
  seite: "long" | "short";
  menge: number;
  /** False if the exchange returned only a part of its history. Then the gap may be larger than `menge`. */
  vollstaendig: boolean;
}

interface Props {
  eintraege: readonly TrancheItem[];
  luecken?: readonly TrancheGap[];
  /** True if the server can't tell which fills opened or enlarged the positions. */
  quelleFehlt?: boolean;
  onSchliessen: (id: string) => void;
}

const SIDES = ["long", "short"] as const;

export function TranchenList({ eintraege, luecken = [], quelleFehlt = false, onSchliessen }: Props) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  /** The entry whose X was pressed. The user must confirm before the entry is closed. */
  const [armed, setArmed] = useState<string | null>(null);
  if (eintraege.length === 0 && luecken.length === 0 && !quelleFehlt) return null;
  const title = t("tranchen.listeTitel", { anzahl: eintraege.length });
  return (
    <section className={styles.list} aria-label={title}>
      <Button
        className={styles.header}
        variant="ghost"
        size="small"
        icon={isOpen ? <ChevronDown /> : <ChevronRight />}
        aria-expanded={isOpen}
        title={t(isOpen ? "tranchen.zuklappen" : "tranchen.aufklappen")}
        onClick={() => setOpen(!isOpen)}
      >
        {title}
      </Button>
      {!isOpen && SIDES.map((side) => <SideSum key={side} side={side} entries={eintraege} />)}
      {isOpen && eintraege.length > 0 && (
        <div className={styles.rows}>
          {eintraege.map((item) => (
            <Row
              key={item.id}
              item={item}
              isArmed={armed === item.id}
              onArm={(isArmed) => setArmed(isArmed ? item.id : null)}
              onClose={() => onSchliessen(item.id)}
            />
          ))}
        </div>
      )}
      {luecken.map(({ seite, menge, vollstaendig }) => (
        <div key={seite} className={styles.note} data-tooltip={t("tranchen.lueckeHint")}>
          {t("tranchen.luecke", { seite: t(`makerLauf.seite.${seite}`), menge: formatSize(menge) })}
          {!vollstaendig && ` ${t("tranchen.historieGekappt")}`}
        </div>
      ))}
      {quelleFehlt && <div className={styles.note}>{t("tranchen.quelleFehlt")}</div>}
    </section>
  );
}

function SideSum({ side, entries }: { side: "long" | "short"; entries: readonly TrancheItem[] }) {
  const t = useT();
  const own = entries.filter(({ seite }) => seite === side);
  if (own.length === 0) return null;
  const menge = formatSize(own.reduce((sum, item) => sum + item.menge, 0));
  return (
    <div className={gainClass(side === "long")}>
      {t("tranchen.zusammen", { seite: t(`trade.sltp.${side}`), n: own.length, menge })}
    </div>
  );
}

interface RowProps {
  item: TrancheItem;
  isArmed: boolean;
  onArm: (isArmed: boolean) => void;
  onClose: () => void;
}

function Row({ item: { seite, label, wert, title }, isArmed, onArm, onClose }: RowProps) {
  const t = useT();
  return (
    <div className={styles.row}>
      <span className={classes(styles.label, gainClass(seite === "long"))}>{label}</span>
      {wert && <span className={gainClass(wert.positiv)}>{wert.text}</span>}
      {isArmed ? (
        <>
          <Button
            size="small"
            variant="danger"
            onClick={() => {
              onArm(false);
              onClose();
            }}
          >
            {t("cryptoTrade.closeConfirm")}
          </Button>
          <Button size="small" onClick={() => onArm(false)}>
            {t("common.cancel")}
          </Button>
        </>
      ) : (
        <IconButton size="small" label={title} icon={<X />} onClick={() => onArm(true)} />
      )}
    </div>
  );
}
