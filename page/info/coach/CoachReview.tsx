import { Check, Lightbulb, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { Missing } from "../../controls/Missing";
import { useAccountName } from "../../state/accounts/account-name";
import { useT } from "../../texts";
import { formatProfit, gainClass, type Tone } from "../../ui";
import styles from "./CoachReview.module.css";
import { CoachWarnings } from "./CoachWarnings";
import type { Review } from "./use-coach";

/** Shows the total profit of all loaded trades, and the coach's review of the newest ones. */
export function CoachReview({ review: { account, stats, currency, card, text, warnings } }: { review: Review }) {
  const t = useT();
  const { tradeCount, judged, totalPL, winRate, missing } = stats;
  const total = `${formatProfit(totalPL)} ${currency ?? "USD"}`;
  return (
    <section className={styles.review}>
      <h3>{useAccountName()(account)}</h3>
      <header className={styles.summary}>
        {card && (
          <span className={styles.grade} data-tone={toneOf(card.grade)}>
            <b>{card.grade}</b> / 10
          </span>
        )}
        <dl className={styles.stats}>
          <div>{`${card ? `${t("coach.grade")} · ` : ""}${tradeCount} Trades`}</div>
          <div className={gainClass(totalPL >= 0)}>{total}</div>
          <div>{`Win-Rate ${winRate}%`}</div>
          <Missing names={missing} />
          {judged < tradeCount && <div>{t("coach.judged", { count: judged })}</div>}
        </dl>
      </header>
      <CoachWarnings warnings={warnings} />
      {card ? (
        <>
          <p className={styles.text}>{card.summary}</p>
          <Points title={t("coach.strengths")} tone="success" icon={<Check />} lines={card.strengths} />
          <Points title={t("coach.weaknesses")} tone="warning" icon={<TriangleAlert />} lines={card.weaknesses} />
          <Points title={t("coach.tips")} tone="accent" icon={<Lightbulb />} lines={card.tips} />
        </>
      ) : (
        <p className={styles.text}>{text}</p>
      )}
    </section>
  );
}

function toneOf(grade: number): Tone {
  if (grade >= 9) return "success";
  if (grade >= 7) return "warning";
  return grade >= 5 ? "accent" : "danger";
}

interface PointsProps {
  title: string;
  tone: Tone;
  icon: ReactNode;
  lines: readonly string[];
}

const Points = ({ title, tone, icon, lines }: PointsProps) =>
  lines.length > 0 && (
    <section className={styles.points} data-tone={tone}>
      <h3>
        {icon}
        {title}
      </h3>
      <ul>
        {lines.map((line, at) => (
          <li key={at} className={styles.text}>
            {line}
          </li>
        ))}
      </ul>
    </section>
  );
