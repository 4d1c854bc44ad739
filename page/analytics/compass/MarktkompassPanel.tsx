import { Compass as CompassIcon } from "lucide-react";
import { LinkGroupDot } from "../../controls/LinkGroupDot";
import { requestCoinOf } from "../../feeds/base-coin";
import { startPoll } from "../../state/poll";
import { apiClient } from "../../state/server/api-client";
import { useReports } from "../../state/use-answer";
import { useToday } from "../../state/use-now";
import { useLinkedSymbol } from "../../state/workspace/panel-links";
import { currentLanguage, type Lookup, useT } from "../../texts";
import { formatTimeOfDay } from "../../texts/times";
import { EmptyState, LoadingState, Notice, Panel, PanelBody, PanelHeader } from "../../ui";
import styles from "./Marktkompass.module.css";
import { type Compass, type CompassAnswer, readCompass } from "./market-compass";

const POLL_MS = 60_000;

/** The sign and the colour of each direction in the server's answer. */
const MARKS: ReadonlyMap<string, readonly [sign: string, tone: string]> = new Map([
  ["auf", ["▲", "up"]],
  ["ab", ["▼", "down"]],
  ["offen", ["○", "neutral"]],
]);
const NEUTRAL = ["●", "info"] as const;

/** Shows facts about a coin's market, each with an explanation. */
export function MarktkompassPanel({ panelId = "marktkompass" }: { panelId?: string }) {
  const t = useT();
  const today = useToday();
  const coin = requestCoinOf(useLinkedSymbol(panelId, "BTCUSD").symbol);
  const { compass, refused } = useCompass(coin);
  const time = compass?.standIso;
  const state = refused ? t("marktkompass.keineDaten") : t("marktkompass.laedt");
  return (
    <Panel>
      <PanelHeader
        title={coin}
        detail={time ? t("marktkompass.stand", { zeit: formatTimeOfDay(time, today) }) : state}
        actions={<LinkGroupDot panelId={panelId} />}
      />
      {refused && compass && <Notice tone="warning">{refusalText(t, refused, coin)}</Notice>}
      <PanelBody>
        {compass ? (
          <Facts compass={compass} />
        ) : refused ? (
          <EmptyState
            icon={<CompassIcon />}
            title={refused === "failed" ? t("auth.serverSilent") : refusalText(t, refused, coin)}
          />
        ) : (
          <LoadingState title={state} />
        )}
      </PanelBody>
    </Panel>
  );
}

function Facts({ compass: { zeilen, hinweise } }: { compass: Compass }) {
  const t = useT();
  const language = currentLanguage() === "de" ? "de" : "en";
  return (
    <div className={styles.content}>
      <ol className={styles.facts}>
        {zeilen.map(({ schluessel, richtung, titel, wert, text }) => {
          const [sign, tone] = MARKS.get(richtung) ?? NEUTRAL;
          return (
            <li key={schluessel}>
              <span className={styles.sign} data-tone={tone}>
                {sign}
              </span>
              <span>{titel[language]}</span>
              <b>{wert}</b>
              <span className={styles.text}>{text[language]}</span>
            </li>
          );
        })}
      </ol>
      {hinweise.length > 0 && (
        <Notice>
          <ul>
            {hinweise.map((hint) => (
              <li key={hint.de}>{hint[language]}</li>
            ))}
          </ul>
        </Notice>
      )}
      <footer className={styles.footer}>{t("marktkompass.fuss")}</footer>
    </div>
  );
}

type Refusal = Extract<CompassAnswer, { refused: unknown }>["refused"];

function refusalText(t: Lookup, refused: Refusal, coin: string): string {
  if (typeof refused === "object") return refused.text;
  return refused === "unknown" ? t("marktkompass.unbekannt", { coin }) : t("marktkompass.fehler");
}

interface Known {
  compass: Compass | null;
  /** Why the last request failed. `compass` then still contains the last known facts. */
  refused: Refusal | null;
}

const NOTHING: Known = { compass: null, refused: null };

const useCompass = (coin: string): Known =>
  useReports(coin, NOTHING, (tell) => {
    const poll = startPoll({
      everyMs: POLL_MS,
      ask: () => apiClient.get(`/api/public/daten/marktkompass?symbol=${encodeURIComponent(coin)}`),
      take: (answer) => tell({ refused: null, ...readCompass(answer) }),
      failed: () => tell({ refused: "failed" }),
      restsHidden: true,
    });
    return poll.end;
  });
