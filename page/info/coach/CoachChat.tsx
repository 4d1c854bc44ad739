import { Radar, Stethoscope, Zap } from "lucide-react";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { Missing } from "../../controls/Missing";
import { sendEvent } from "../../state/window-events";
import { useT } from "../../texts";
import { Button, PanelBody, Spinner, TextField } from "../../ui";
import styles from "./CoachChat.module.css";
import { CoachWarnings } from "./CoachWarnings";
import { coachActionLabel } from "./coach-command";
import { optionLabel, type useCoach } from "./use-coach";

const PRESETS = ["coach.preset1", "coach.preset2", "coach.preset3", "coach.preset4", "coach.preset5"];
const MAX_QUESTION_LENGTH = 500;

interface Props {
  coach: ReturnType<typeof useCoach>;
  /** Shown above the conversation. Scrolls with the conversation. */
  children: ReactNode;
}

export function CoachChat({ coach, children }: Props) {
  const t = useT();
  const { busy, chat, collecting } = coach;
  const [text, setText] = useState("");
  const lastQuestion = useRef<HTMLLIElement>(null);
  // Scroll to the last question. An answer can be longer than the panel, and the user reads it from the beginning.
  useLayoutEffect(() => {
    const line = lastQuestion.current;
    if (chat.length > 0 && line?.offsetParent) line.offsetParent.scrollTop = line.offsetTop;
  }, [chat]);
  // A review is shown above the conversation, so scroll to the top when the review starts.
  const isReviewing = busy === "review";
  const content = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (isReviewing && content.current?.offsetParent) content.current.offsetParent.scrollTop = 0;
  }, [isReviewing]);
  const send = () => {
    if (coach.question(text)) setText("");
  };
  return (
    <>
      <PanelBody>
        <div ref={content} className={styles.content}>
          {children}
          <ol className={styles.chat} role="log">
            {chat.map(({ role, text: said, warnings, missing = [] }, at) => (
              <li key={at} ref={role === "user" ? lastQuestion : undefined} className={styles.line} data-role={role}>
                <b>
                  {role === "user" ? t("coach.you") : "Coach"}
                  <Missing names={missing} />:
                </b>
                <div className={styles.text}>{said}</div>
                <CoachWarnings warnings={warnings} />
              </li>
            ))}
          </ol>
          {busy === "chat" ? (
            <div className={styles.waiting} role="status">
              <Spinner />
              {collecting > 0 ? t("coach.scanCollecting", { count: collecting }) : t("coach.thinking")}
            </div>
          ) : (
            <Offers coach={coach} />
          )}
        </div>
      </PanelBody>
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault();
          send();
        }}
      >
        <TextField
          hideLabel
          label={t("coach.askPlaceholder")}
          placeholder={t("coach.askPlaceholder")}
          className={styles.question}
          maxLength={MAX_QUESTION_LENGTH}
          value={text}
          onChange={setText}
        />
        <Button type="submit" variant="primary" disabled={busy !== null || text.trim() === ""}>
          {t("coach.askButton")}
        </Button>
        <Button icon={<Stethoscope />} disabled={busy !== null} title={t("coach.diagHint")} onClick={coach.checkHealth}>
          <span className={styles.spared}>{t("coach.diagButton")}</span>
        </Button>
      </form>
      <p className={styles.disclaimer}>{t("coach.disclaimer")}</p>
    </>
  );
}

/**
 * Shows the actions and replies that the coach suggests, or some standard questions if there is no conversation yet.
 */
function Offers({ coach }: Pick<Props, "coach">) {
  const t = useT();
  const { busy, chat, options, actions } = coach;
  const isOff = busy !== null;
  return (
    <>
      {actions.length > 0 && (
        <Chips label={t("coach.actionsLabel")}>
          {actions.map((command) => (
            <Button
              key={command}
              className={styles.chip}
              icon={<Zap />}
              title={t("coach.actionsHint")}
              onClick={() => {
                coach.forgetActions();
                sendEvent("brantel:coach-command", { command });
              }}
            >
              {coachActionLabel(t, command)}
            </Button>
          ))}
        </Chips>
      )}
      {options.length > 0 && (
        <Chips label={t("coach.optionsLabel")}>
          {options.map((option, at) => (
            <Button
              key={at}
              className={styles.chip}
              disabled={isOff}
              {...(option.kind === "scan" && { icon: <Radar />, title: t("coach.scanHint") })}
              onClick={() => coach.choose(option)}
            >
              {optionLabel(t, option)}
            </Button>
          ))}
        </Chips>
      )}
      {chat.length === 0 && (
        <Chips label={t("coach.presetsLabel")}>
          {PRESETS.map((key) => (
            <Button key={key} className={styles.chip} disabled={isOff} onClick={() => coach.question(t(key))}>
              {t(key)}
            </Button>
          ))}
        </Chips>
      )}
    </>
  );
}

const Chips = ({ label, children }: { label: string; children: ReactNode }) => (
  <section aria-label={label}>
    <div className={styles.chipsLabel}>{label}</div>
    <div className={styles.chips}>{children}</div>
  </section>
);
