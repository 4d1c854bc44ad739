import { useEffect, useState } from "react";
import { HOSTS } from "../../../src/page-api/hosts";
import { useAppVersion } from "../../state/use-host-value";
import { useT } from "../../texts";
import { Button, Dialog } from "../../ui";
import type { ShellDialogProps } from "../shell-store";
import styles from "./AboutDialog.module.css";

const WEB_SITE = `https://${HOSTS.productDomain}`;
const SUPPORT_MAIL = `mailto:support@${HOSTS.productDomain}`;

const openOutside = (address: string) => void window.terminal?.app.openExternal(address).catch(() => {});

export function AboutDialog({ open, onClose }: ShellDialogProps) {
  const t = useT();
  const version = useAppVersion();
  const [hasNotices, setHasNotices] = useState(false);
  return (
    <Dialog
      open={open}
      onClose={onClose}
      size="small"
      dismiss="anywhere"
      title={t("about.title")}
      closeLabel={t("about.close")}
      footer={<Button onClick={onClose}>{t("about.close")}</Button>}
    >
      <div className={styles.about}>
        <img src="./logo-wordmark.png" alt="Kestrova" width={200} draggable={false} />
        <p>
          {t("about.version")} {version || "—"}
        </p>
        <p>{t("about.description")}</p>
        <div>
          <Button variant="ghost" onClick={() => openOutside(WEB_SITE)}>
            {t("about.learnMore")} ↗
          </Button>
          <Button variant="ghost" onClick={() => openOutside(SUPPORT_MAIL)}>
            {t("about.support")} ↗
          </Button>
        </div>
        <small>{t("about.licenseLine")}</small>
        {/* The licence of the chart library requires this line if the library's logo is hidden. */}
        <small>
          Charts: TradingView Lightweight Charts™ © TradingView, Inc. · Apache License 2.0 · https://www.tradingview.com
        </small>
        <Button variant="ghost" aria-expanded={hasNotices} onClick={() => setHasNotices(!hasNotices)}>
          {t("about.notices")}
        </Button>
        {hasNotices && <Notices />}
      </div>
    </Dialog>
  );
}

/** Shows the licences of all packages in the program. The build collects them in `notices.txt`. */
function Notices() {
  const [text, setText] = useState("…");
  useEffect(() => {
    fetch("./notices.txt")
      .then((answer) => answer.text())
      .then(setText, () => setText("—"));
  }, []);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the focus lets the user scroll the text with the arrow keys.
    <pre className={styles.notices} tabIndex={0}>
      {text}
    </pre>
  );
}
