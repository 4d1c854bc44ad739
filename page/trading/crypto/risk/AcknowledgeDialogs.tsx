import { TriangleAlert } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useT } from "../../../texts";
import { Checkbox, ConfirmDialog } from "../../../ui";
import styles from "./AcknowledgeDialogs.module.css";

export interface LeverageAckDialogProps {
  open: boolean;
  exchangeName: string;
  /** True if the user may turn the warning off for good. This is stored by user and exchange, so both must be known. */
  allowDontShowAgain?: boolean;
  onConfirm: (dontShowAgain: boolean) => void;
  onCancel: () => void;
}

/** Warns about the risks of leverage. The user must confirm this before using leverage. */
export const LeverageAckDialog = ({ open, ...dialog }: LeverageAckDialogProps) =>
  open ? <LeverageDialog {...dialog} /> : null;

function LeverageDialog(props: Omit<LeverageAckDialogProps, "open">) {
  const t = useT();
  const { exchangeName, allowDontShowAgain = false, onConfirm, onCancel } = props;
  const [isUnderstood, setUnderstood] = useState(false);
  const [isEnough, setEnough] = useState(false);
  return (
    <Acknowledgement
      title={t("cryptoTrade.ack.title")}
      intro={t("cryptoTrade.ack.intro", { name: exchangeName })}
      points={[t("cryptoTrade.ack.pointLiq"), t("cryptoTrade.ack.pointLoss"), t("cryptoTrade.ack.pointOwn")]}
      checkbox={t("cryptoTrade.ack.checkbox")}
      confirmLabel={t("cryptoTrade.ack.confirm")}
      cancelLabel={t("common.cancel")}
      isUnderstood={isUnderstood}
      onUnderstood={setUnderstood}
      onConfirm={() => onConfirm(allowDontShowAgain && isEnough)}
      onCancel={onCancel}
    >
      {allowDontShowAgain && (
        <Checkbox
          label={t("cryptoTrade.ack.dontShowAgain")}
          hint={t("cryptoTrade.ack.dontShowAgainHint")}
          checked={isEnough && isUnderstood}
          onChange={setEnough}
          disabled={!isUnderstood}
        />
      )}
    </Acknowledgement>
  );
}

export interface CommunityExchangeAckDialogProps {
  open: boolean;
  exchangeName: string;
  onConfirm: () => void;
  onCancel: () => void;
}

/** Warns that the exchange wasn't tested individually. The user must confirm this before the first order. */
export const CommunityExchangeAckDialog = ({ open, ...dialog }: CommunityExchangeAckDialogProps) =>
  open ? <CommunityDialog {...dialog} /> : null;

function CommunityDialog({ exchangeName, ...answers }: Omit<CommunityExchangeAckDialogProps, "open">) {
  const t = useT();
  const [isUnderstood, setUnderstood] = useState(false);
  return (
    <Acknowledgement
      title={t("cryptoTrade.communityAck.title")}
      intro={t("cryptoTrade.communityAck.intro", { name: exchangeName })}
      points={["point1", "point2", "point3"].map((point) => t(`cryptoTrade.communityAck.${point}`))}
      checkbox={t("cryptoTrade.communityAck.checkbox")}
      confirmLabel={t("cryptoTrade.communityAck.confirm")}
      cancelLabel={t("cryptoTrade.communityAck.cancel")}
      isUnderstood={isUnderstood}
      onUnderstood={setUnderstood}
      {...answers}
    />
  );
}

interface AcknowledgementProps {
  title: string;
  intro: string;
  points: readonly string[];
  checkbox: string;
  confirmLabel: string;
  cancelLabel: string;
  isUnderstood: boolean;
  onUnderstood: (isUnderstood: boolean) => void;
  onConfirm: () => void;
  onCancel: () => void;
  children?: ReactNode;
}

function Acknowledgement(props: AcknowledgementProps) {
  const { title, intro, points, checkbox, isUnderstood, onUnderstood, children, ...dialog } = props;
  return (
    <ConfirmDialog
      open
      title={
        <span className={styles.title}>
          <TriangleAlert />
          {title}
        </span>
      }
      confirmDisabled={!isUnderstood}
      {...dialog}
    >
      {intro}
      <ul className={styles.points}>
        {points.map((point) => (
          <li key={point}>{point}</li>
        ))}
      </ul>
      <div className={styles.boxes}>
        <Checkbox label={checkbox} checked={isUnderstood} onChange={onUnderstood} />
        {children}
      </div>
    </ConfirmDialog>
  );
}
