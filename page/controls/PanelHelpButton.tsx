import { CircleQuestionMark } from "lucide-react";
import { useState } from "react";
import { useT } from "../texts";
import { Button, Dialog, IconButton, Section } from "../ui";
import styles from "./PanelHelpButton.module.css";
import { resolvePanelHelp } from "./panel-help";

/** The small "?" in a panel's header, which opens the panel's help. */
export function PanelHelpButton({ helpId }: { helpId: string }) {
  const t = useT();
  const [open, setOpen] = useState(false);
  return (
    <>
      <IconButton
        size="small"
        label={t("help.button")}
        icon={<CircleQuestionMark />}
        onClick={(event) => {
          event.stopPropagation();
          setOpen(true);
        }}
      />
      {open && <PanelHelpDialog helpId={helpId} onClose={() => setOpen(false)} />}
    </>
  );
}

function PanelHelpDialog({ helpId, onClose }: { helpId: string; onClose(): void }) {
  const t = useT();
  const { title, intro, sections } = resolvePanelHelp(t, helpId);
  return (
    <Dialog
      open
      onClose={onClose}
      dismiss="anywhere"
      subtitle={t("help.label")}
      title={title}
      closeLabel={t("help.close")}
      footer={<Button onClick={onClose}>{t("help.close")}</Button>}
    >
      <div className={styles.help}>
        {intro && <p>{intro}</p>}
        {!intro && sections.length === 0 && <p>{t("help.noContent")}</p>}
        {sections.map(({ heading, items }) => (
          <Section key={heading} title={heading}>
            <ul>
              {items.map((item) => (
                <li key={item}>{item}</li>
              ))}
            </ul>
          </Section>
        ))}
      </div>
    </Dialog>
  );
}
