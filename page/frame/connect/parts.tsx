import { type ReactNode, useState } from "react";
import type { ApiError } from "../../state/server/api-client";
import type { CryptoConnectionInfo } from "../../state/server/crypto-routes";
import { useT } from "../../texts";
import { Badge, Button, ConfirmDialog, Dot, ErrorState, Marked, Notice } from "../../ui";
import styles from "./connect.module.css";
import { type CloudState, failureWords, initialsOf, unlinkExchange } from "./exchanges";

export const Tile = ({ color, initials }: { color?: string; initials: string }) => (
  <span className={styles.tile} style={color ? { background: color } : undefined} aria-hidden>
    {initials}
  </span>
);

/** The buttons at the lower edge of the dialog. The last one is on the right, all others are on the left. */
export const Footer = ({ children }: { children: ReactNode }) => <footer className={styles.footer}>{children}</footer>;

/**
 * Says that the exchanges couldn't be loaded. Otherwise, the user could think that an exchange missing from the lists
 * isn't linked.
 */
export function UnreadExchanges({ cloud, onRetry }: { cloud: CloudState; onRetry(): void }) {
  const t = useT();
  if (cloud.error === null) return null;
  const title = t("connectDialog.manageError", { reason: cloud.error });
  return <ErrorState inline title={title} onRetry={onRetry} retryLabel={t("common.tryAgain")} />;
}

interface UnlinkButtonProps {
  name: string;
  label: string;
  size?: "small";
  busy: boolean;
  onUnlink(): void;
}

/**
 * Asks the user before an exchange is unlinked, because its open positions will no longer be shown. Linking it again
 * needs a new key, because an exchange shows the secret of a key only once.
 */
export function UnlinkButton({ name, label, busy, onUnlink, ...look }: UnlinkButtonProps) {
  const t = useT();
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      <Button {...look} busy={busy} onClick={() => setAsking(true)}>
        {label}
      </Button>
      <ConfirmDialog
        open={isAsking}
        danger
        title={t("connectDialog.disconnectQuestion", { name })}
        confirmLabel={t("connectDialog.disconnect")}
        cancelLabel={t("common.cancel")}
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          setAsking(false);
          onUnlink();
        }}
      >
        {t("connectDialog.disconnectKeepsOpen")}
      </ConfirmDialog>
    </>
  );
}

interface ExchangeRowsProps {
  connections: readonly CryptoConnectionInfo[];
  /**
   * True if a coloured dot shows whether the exchange is connected, and the text says how it is linked. False if the
   * text says whether it is connected.
   */
  detailed?: boolean;
  onChanged(): void;
}

/** Shows the linked exchanges, each with a button that unlinks it. */
export function ExchangeRows({ connections, detailed, onChanged }: ExchangeRowsProps) {
  const t = useT();
  const [busy, setBusy] = useState<string | null>(null);
  const [error, setError] = useState<{ exchange: string; msg: string } | null>(null);
  const disconnect = async (exchange: string) => {
    setBusy(exchange);
    setError(null);
    try {
      await unlinkExchange(exchange);
    } catch (failure) {
      setError({ exchange, msg: failureWords(failure as ApiError) });
    }
    // Also reload after a failure, because the request may have succeeded and only its answer was lost.
    onChanged();
    setBusy((current) => (current === exchange ? null : current));
  };
  const isStillLinked = connections.some(({ exchange }) => exchange === error?.exchange);
  return (
    <>
      {error && isStillLinked && (
        <Notice tone="danger">{t("connectDialog.errorDisconnectFailed", { msg: error.msg })}</Notice>
      )}
      <ul className={styles.rows}>
        {connections.map(({ exchange, exchangeName, status, tier, label }) => (
          <li key={exchange}>
            {detailed && <Dot tone={status === "connected" ? "success" : "warning"} />}
            <Tile initials={initialsOf(exchange)} />
            <div className={styles.grow}>
              {exchangeName || exchange}{" "}
              {detailed ? (
                <Badge>{t("connectDialog.manageCryptoKind", "API")}</Badge>
              ) : status === "connected" ? (
                <Badge tone="success">
                  <Marked text={`✓ ${t("connectDialog.connectedLabel")}`} />
                </Badge>
              ) : (
                <Badge>{t("status.verbindung.nicht_verbunden")}</Badge>
              )}{" "}
              {tier === "community" && <Badge tone="warning">{t("connectDialog.communityBadge")}</Badge>}
              {label && <div className={styles.note}>{label}</div>}
            </div>
            <UnlinkButton
              size="small"
              name={exchangeName || exchange}
              label={t("connectDialog.disconnect")}
              busy={busy === exchange}
              onUnlink={() => void disconnect(exchange)}
            />
          </li>
        ))}
      </ul>
    </>
  );
}
