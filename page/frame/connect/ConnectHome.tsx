import { Monitor } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useAccountName } from "../../state/accounts/account-name";
import { useConnections } from "../../state/accounts/broker-store";
import { useT } from "../../texts";
import { Badge, Button, classes, Disclosure, Dot, Marked, Section, TextField } from "../../ui";
import { accountStateText } from "./bridge-rules";
import styles from "./connect.module.css";
import {
  type CloudState,
  type ExchangeTarget,
  FEATURED_EXCHANGES,
  initialsOf,
  otherExchanges,
  otherExchangeTarget,
  PLANNED_PROVIDERS,
  type PlannedProvider,
} from "./exchanges";
import { ExchangeRows, Tile, UnreadExchanges } from "./parts";

interface Props {
  cloud: CloudState;
  onChanged(): void;
  onDesktop(): void;
  onProvider(provider: PlannedProvider): void;
  onExchange(target: ExchangeTarget): void;
}

export function ConnectHome({ cloud, onChanged, onDesktop, onProvider, onExchange }: Props) {
  const t = useT();
  return (
    <div className={styles.view}>
      <DesktopCard onDesktop={onDesktop} />
      <UnreadExchanges cloud={cloud} onRetry={onChanged} />
      {cloud.connections.length > 0 && (
        <Section title={t("connectDialog.connectedExchanges")}>
          <ExchangeRows connections={cloud.connections} onChanged={onChanged} />
        </Section>
      )}
      <Section title={t("connectDialog.addExchange")} className={styles.card}>
        <p className={styles.note}>{t("connectDialog.cloudSubtitle")}</p>
        <div className={styles.tiles}>
          {FEATURED_EXCHANGES.map((target) => {
            const connected = cloud.connectedExchanges.has(target.id);
            return (
              <button
                key={target.id}
                type="button"
                className={classes(styles.provider, connected && styles.linked)}
                aria-disabled={connected}
                onClick={() => onExchange(target)}
              >
                <Tile {...target} />
                <span className={styles.grow}>
                  {target.name}{" "}
                  {connected && (
                    <Badge tone="success">
                      <Marked text={`✓ ${t("connectDialog.connectedLabel")}`} />
                    </Badge>
                  )}
                  <span className={styles.note}>{t("connectDialog.providerKindCrypto")}</span>
                </span>
              </button>
            );
          })}
        </div>
        <div className={styles.tiles}>
          {PLANNED_PROVIDERS.map((provider) => (
            <button key={provider.id} type="button" className={styles.provider} onClick={() => onProvider(provider)}>
              <Tile {...provider} />
              <span className={styles.grow}>
                {t(`connectDialog.${provider.i18nName}`)}{" "}
                {!cloud.implemented.has(provider.id) && <Badge>{t("connectDialog.cloudSoonBadge")}</Badge>}
                <span className={styles.note}>{t(`connectDialog.${provider.i18nKind}`)}</span>
              </span>
            </button>
          ))}
        </div>
        <OtherExchangePicker
          all={cloud.allExchanges}
          connected={cloud.connectedExchanges}
          onPick={(id) => onExchange(otherExchangeTarget(id))}
        />
        <p className={styles.note}>
          <Marked text={`ℹ ${t("connectDialog.cloudInfo")}`} />
        </p>
      </Section>
    </div>
  );
}

function DesktopCard({ onDesktop }: { onDesktop(): void }) {
  const t = useT();
  const nameOf = useAccountName();
  const accounts = useConnections().filter((connection) => connection.platform !== "crypto");
  return (
    <Section title={<Marked text={t("connectDialog.desktopHeading")} />} className={styles.card}>
      <p className={styles.note}>{t("connectDialog.desktopSubtitle")}</p>
      <ul className={styles.notes}>
        {["⚠ desktopWarning1", "⚠ desktopWarning2", "ℹ desktopWarning3", "ℹ desktopInfo"].map((line) => {
          const [sign, key] = line.split(" ");
          return (
            <li key={key}>
              <Marked text={`${sign} ${t(`connectDialog.${key}`)}`} />
            </li>
          );
        })}
      </ul>
      {accounts.length > 0 && (
        <>
          <h4 className={styles.caption}>{t("connectDialog.desktopAccountsHeading")}</h4>
          <ul className={styles.rows}>
            {accounts.map((account) => (
              <li key={account.id}>
                <Dot tone={account.state === "connected" ? "success" : "warning"} />
                <span className={styles.grow}>
                  {nameOf(account)} · {account.platform.toUpperCase()}
                </span>
                <span className={styles.note}>{t(accountStateText(account.state))}</span>
              </li>
            ))}
          </ul>
        </>
      )}
      <Button variant="primary" icon={<Monitor />} className={styles.start} onClick={onDesktop}>
        {t("connectDialog.desktopButton")}
      </Button>
    </Section>
  );
}

interface PickerProps {
  all: readonly string[];
  connected: ReadonlySet<string>;
  onPick(id: string): void;
}

function OtherExchangePicker({ all, connected, onPick }: PickerProps) {
  const t = useT();
  if (all.length === 0) return null;
  return (
    <Disclosure title={t("connectDialog.otherExchange")}>
      <ExchangeSearch all={all} connected={connected} onPick={onPick} />
    </Disclosure>
  );
}

function ExchangeSearch({ all, connected, onPick }: PickerProps) {
  const t = useT();
  const [search, setSearch] = useState("");
  const found = otherExchanges(all, connected, search);
  const place = useRef<HTMLDivElement>(null);
  // The list opens at the lower edge of the dialog, so scroll until the list is visible.
  useEffect(() => void place.current?.scrollIntoView({ block: "nearest" }), []);
  return (
    <div ref={place} className={styles.search}>
      <TextField
        label={t("connectDialog.searchExchange")}
        hideLabel
        placeholder={t("connectDialog.searchExchange")}
        value={search}
        onChange={setSearch}
      />
      <div className={styles.others}>
        {found.length === 0 && <p className={styles.note}>{t("connectDialog.otherExchangeEmpty")}</p>}
        {found.map((id) => (
          <button key={id} type="button" className={styles.provider} onClick={() => onPick(id)}>
            <Tile initials={initialsOf(id)} />
            {id}
          </button>
        ))}
      </div>
    </div>
  );
}
