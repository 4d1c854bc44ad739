import { ChevronLeft, ChevronRight, RotateCw } from "lucide-react";
import { useT } from "../../texts";
import { Button, IconButton, PanelToolbar, Segmented, Select } from "../../ui";
import list from "../events/EventList.module.css";
import { IMPACT_LABEL_KEYS } from "../events/EventParts";
import { systemZone } from "../events/event-time";
import { IMPACTS, type Impact } from "../events/event-window";
import { addDays } from "../events/local-dates";
import styles from "./Calendar.module.css";
import type { Period } from "./calendar-days";

interface Props {
  /** The first day of the period. */
  date: string;
  period: Period;
  impact: Impact | "all";
  /**
   * True while the server rejects requests because there were too many. All buttons that load data are then disabled.
   */
  isOff: boolean;
  isLoading: boolean;
  onPeriod(period: Period): void;
  onImpact(impact: Impact | "all"): void;
  onReload(): void;
}

const PERIODS = [7, 14, 30, 90];

export function CalendarToolbar(props: Props) {
  const { date, period, impact, isOff, isLoading, onPeriod, onImpact, onReload } = props;
  const t = useT();
  const { days } = period;
  const moveBy = (by: number) => onPeriod({ start: addDays(date, by), days });
  return (
    <PanelToolbar label={t("calendar.scheduled")}>
      <span className={styles.period}>
        <IconButton
          label={t("calendar.previousPeriod")}
          icon={<ChevronLeft />}
          disabled={isOff}
          onClick={() => moveBy(-days)}
        />
        <span>{`${date} – ${addDays(date, days - 1)}`}</span>
        <IconButton
          label={t("calendar.nextPeriod")}
          icon={<ChevronRight />}
          disabled={isOff}
          onClick={() => moveBy(days)}
        />
      </span>
      <Button size="small" disabled={isOff} onClick={() => onPeriod({ start: null, days })}>
        {t("calendar.fromToday")}
      </Button>
      <IconButton
        label={t("calendar.refresh")}
        icon={<RotateCw />}
        busy={isLoading}
        disabled={isOff}
        onClick={onReload}
      />
      <Segmented
        size="small"
        label={t("calendar.scheduled")}
        value={days}
        disabled={isOff}
        onChange={(next) => onPeriod({ ...period, days: next })}
        options={PERIODS.map((value) => ({ value, label: t("calendar.rangeDays", { count: value }) }))}
      />
      <Select
        hideLabel
        label={t("calendar.impactFilter")}
        value={impact}
        onChange={onImpact}
        options={[
          { value: "all", label: t("calendar.filterAll") },
          ...IMPACTS.map((value) => ({ value, label: t(IMPACT_LABEL_KEYS[value]) })),
        ]}
      />
      <span className={list.note}>{`UTC · ${systemZone()}`}</span>
    </PanelToolbar>
  );
}
