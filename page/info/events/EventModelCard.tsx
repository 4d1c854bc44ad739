import { type Lookup, useT } from "../../texts";
import { dateLocale } from "../../texts/times";
import { ActualValueProvenance } from "./ActualValueProvenance";
import { CONTEXT_MISSING, type Direction, type EventClassification } from "./classification";
import styles from "./EventModelCard.module.css";
import { LabelLine } from "./EventParts";
import { formatTimeNote } from "./event-time";

const NONE = "—";

interface Props {
  event: { title: string; country: string; einordnung: EventClassification | null };
  /** True if the card also shows how the markets may react to a higher or lower figure than expected. */
  expanded: boolean;
}

/**
 * Shows the server's classification of an event: the surprise in its figures, and the expected pressure on the markets.
 */
export function EventModelCard({ event: { title, country, einordnung: model }, expanded }: Props) {
  const t = useT();
  if (!model) return <p className={styles.note}>{t("news.model.unavailable")}</p>;
  const { tatsache, gleichzeitig, grund, urteil } = model;
  return (
    <section className={styles.card} aria-label={`${title} · ${t("news.model.title")}`}>
      <bdi className={styles.title}>{`${country} ${title}`.trim()}</bdi>
      <div className={styles.figures}>
        <LabelLine label={t("news.forecastLabel")}>{tatsache.erwartet ?? NONE}</LabelLine>
        <LabelLine label={t("news.previousLabel")}>{tatsache.vorher ?? NONE}</LabelLine>
        <LabelLine label={t("news.actualLabel")}>{tatsache.ist || NONE}</LabelLine>
      </div>
      <ActualValueProvenance actual={tatsache.ist} model={model} />
      {grund === CONTEXT_MISSING && (
        <p role="status" className={styles.missing}>
          {t("news.model.contextMissing")}
        </p>
      )}
      {urteil ? <Verdict verdict={urteil} /> : <p>{t("news.model.noVerdict")}</p>}
      <p className={styles.note}>{t("news.model.warning")}</p>
      {gleichzeitig.length > 0 && <LabelLine label={t("news.gleichzeitigLabel")}>{gleichzeitig.join(" · ")}</LabelLine>}
      {expanded && <Scenarios model={model} />}
    </section>
  );
}

function Verdict({ verdict }: { verdict: NonNullable<EventClassification["urteil"]> }) {
  const t = useT();
  return (
    <>
      <LabelLine label={t("news.model.numericSurprise")}>{t(`news.model.surprise.${verdict.ueberraschung}`)}</LabelLine>
      <h4 className={styles.heading}>{t("news.model.title")}</h4>
      <ul>
        {verdict.maerkte.map(({ markt, wirkung, modellstaerke, grund }) => (
          <li key={markt}>
            <LabelLine label={markt}>{t(`news.model.pressure.${wirkung}`)}</LabelLine>
            {modellstaerke && (
              <>
                {" · "}
                <LabelLine label={t("news.model.strengthLabel")}>{t(`news.model.strength.${modellstaerke}`)}</LabelLine>
              </>
            )}
            {grund === "gleichzeitiger_termin_gegenrichtung" && ` · ${t("news.model.conflict")}`}
          </li>
        ))}
      </ul>
    </>
  );
}

function Scenarios({ model: { tatsache, szenarien } }: { model: EventClassification }) {
  const t = useT();
  return (
    <>
      <span className={styles.note}>
        <LabelLine label={t("news.model.dataStamp")}>
          {formatTimeNote(tatsache.datensatzStandUtc, dateLocale())}
        </LabelLine>
      </span>
      {szenarien && szenarien.length > 0 && (
        <>
          <h4 className={styles.heading}>{t("news.model.scenarioTitle")}</h4>
          <p className={styles.note}>{t("news.model.scenarioAssumption")}</p>
          <table className={styles.scenarios}>
            <thead>
              <tr>
                <th>{t("news.affectsLabel")}</th>
                <th>{t("news.model.ifHigher")}</th>
                <th>{t("news.model.ifLower")}</th>
              </tr>
            </thead>
            <tbody>
              {szenarien.map(({ markt, hoeher, niedriger }) => (
                <tr key={markt}>
                  <td>{markt}</td>
                  <td>{pressureText(t, hoeher)}</td>
                  <td>{pressureText(t, niedriger)}</td>
                </tr>
              ))}
            </tbody>
          </table>
        </>
      )}
    </>
  );
}

const pressureText = (t: Lookup, { wirkung, modellstaerke }: Direction) =>
  t(`news.model.pressure.${wirkung}`) + (modellstaerke ? ` · ${t(`news.model.strength.${modellstaerke}`)}` : "");
