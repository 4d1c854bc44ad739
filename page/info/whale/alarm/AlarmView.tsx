import { useEffect, useState } from "react";
import { type Lookup, useT } from "../../../texts";
import { Cut, Dot, type Tone } from "../../../ui";
import type { RegisteredDevice } from "../protocol/whale-client";
import { ConfirmationPreview } from "./ConfirmationPreview";
import { ConfirmationDesk, cancelConfirmation, SentConfirmations } from "./confirmation-desk";
import { IntentCard } from "./IntentCard";
import { OutcomeNotice } from "./OutcomeNotice";
import { SetUpStep } from "./SetUpStep";
import { type Link, useWhaleIntents } from "./use-whale-service";
import styles from "./WhaleAlarm.module.css";

/** Shows the trades that the whale service proposes. Needs a registered device. */
export function AlarmView({ device, onRegistered }: { device: RegisteredDevice; onRegistered: () => void }) {
  const t = useT();
  const { client, link, intents } = useWhaleIntents(device);
  const { preview, outcome } = ConfirmationDesk();
  const sent = SentConfirmations.store(({ commands }) => commands);
  const [ignored, setIgnored] = useState<ReadonlySet<string>>(new Set());
  const shown = intents.filter(
    ({ intent_id }) => !ignored.has(intent_id) && !sent[intent_id]?.isDone && intent_id !== preview?.payload.intent_id,
  );
  // Close the preview when the panel is closed. Otherwise, the panel would open with an old preview or an old message
  // the next time.
  useEffect(() => cancelConfirmation, []);

  return (
    <>
      <div className={styles.link} role="status">
        <Dot tone={LINK_TONES[link.state]} />
        <span>{linkText(t, link)}</span>
        <Cut className={styles.user}>{device.userId}</Cut>
      </div>
      {link.state === "refused" && <SetUpStep onDone={onRegistered} />}
      {preview ? (
        <ConfirmationPreview client={client} preview={preview} outcome={outcome} />
      ) : (
        <OutcomeNotice outcome={outcome} />
      )}
      {shown.length === 0 && !preview && link.state === "connected" && (
        <p className={styles.note}>{t("whale.keineMeldungen")}</p>
      )}
      {shown.map((intent) => (
        <IntentCard
          key={intent.intent_id}
          intent={intent}
          device={device}
          isUnclear={sent[intent.intent_id] !== undefined}
          isOld={link.state !== "connected"}
          onIgnore={() => setIgnored(new Set([...ignored, intent.intent_id]))}
        />
      ))}
    </>
  );
}

const LINK_TONES: Readonly<Record<Link["state"], Tone>> = {
  asking: "neutral",
  connected: "up",
  unreachable: "danger",
  refused: "danger",
};

function linkText(t: Lookup, link: Link): string {
  if (link.state === "refused") return t("whale.abgelehnt", { grund: link.reason });
  return t({ asking: "whale.verbinde", connected: "whale.verbunden", unreachable: "whale.nichtVerbunden" }[link.state]);
}
