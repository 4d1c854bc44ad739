import { X } from "lucide-react";
import { useEffect, useState } from "react";
import { isRecord } from "../../../src/page-api/is-record";
import { textOrNull } from "../../state/numbers";
import { type JournalScreenshot, journalApi } from "../../state/server/journal-routes";
import { useT } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { Cut, EmptyState, IconButton, LoadingState } from "../../ui";
import styles from "./JournalPicture.module.css";
import { pictureName } from "./journal-rules";

interface Props {
  picture: JournalScreenshot;
  onClose: () => void;
}

/** Shows a picture over the whole panel. A click anywhere closes the picture. */
export function JournalPicture({ picture, onClose }: Props) {
  const t = useT();
  const { id, symbol, zeitMs } = picture;
  /** Undefined while the picture is being loaded, null if it can't be loaded. */
  const [address, setAddress] = useState<string | null>();
  useEffect(() => {
    let isWanted = true;
    const show = (found: string | null) => isWanted && setAddress(found);
    journalApi.screenshot(id).then(
      (answer) => show(addressOf(answer)),
      () => show(null),
    );
    return () => {
      isWanted = false;
    };
  }, [id]);
  const name = [symbol, t(pictureName(picture)), formatShortDateTime(zeitMs)].join(" · ");
  return (
    <div
      role="dialog"
      aria-label={name}
      className={styles.viewer}
      onClick={onClose}
      onKeyDown={(event) => event.key === "Escape" && onClose()}
    >
      <header className={styles.head}>
        <Cut>{name}</Cut>
        <IconButton label={t("common.close")} icon={<X />} onClick={onClose} autoFocus />
      </header>
      {address === undefined && <LoadingState title={t("tagebuch.laedt")} />}
      {address === null && <EmptyState title={t("tagebuch.bildFehler")} />}
      {address && <img className={styles.picture} src={address} alt={name} onError={() => setAddress(null)} />}
    </div>
  );
}

function addressOf(answer: unknown): string | null {
  const image = isRecord(answer) ? textOrNull(answer.bild) : null;
  if (!image) return null;
  return `data:${textOrNull((answer as Record<string, unknown>).contentType) || "image/png"};base64,${image}`;
}
