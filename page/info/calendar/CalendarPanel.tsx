import { useState } from "react";
import { useNow } from "../../state/use-now";
import { worldTime } from "../../state/when";
import { useT } from "../../texts";
import { Panel } from "../../ui";
import { EventPanelBody } from "../events/EventPanelBody";
import { fetchEventDays } from "../events/event-client";
import type { Impact } from "../events/event-window";
import { localDateString } from "../events/local-dates";
import { isRateLimited, useEventWindow } from "../events/use-event-window";
import { CalendarEvents } from "./CalendarEvents";
import { CalendarToolbar } from "./CalendarToolbar";
import type { Period } from "./calendar-days";

const REFRESH_MS = 300_000;
const CLOCK_MS = 30_000;

const FAILURES = {
  auth: "calendar.authUnavailable",
  rate_limited: "calendar.rateLimited",
  invalid: "calendar.invalidResponse",
  offline: "calendar.offlineUnavailable",
};

/** Shows the scheduled economic events of several days. */
export function CalendarPanel() {
  const t = useT();
  const now = useNow(CLOCK_MS);
  const [period, setPeriod] = useState<Period>({ start: null, days: 7 });
  const [impact, setImpact] = useState<Impact | "all">("all");
  const date = period.start ?? localDateString(new Date(now));
  const load = useEventWindow({
    key: `${date} ${period.days}`,
    ask: (signal) => fetchEventDays(date, period.days, signal),
    everyMs: REFRESH_MS,
  });
  // The `key` of the event list. After a change of the period or the filter, the new key makes React create a new list,
  // which starts at the top and shows only the first events.
  const question = `${date} ${period.days} ${impact}`;
  return (
    <Panel>
      <CalendarToolbar
        date={date}
        period={period}
        impact={impact}
        isOff={isRateLimited(load.failure, now)}
        isLoading={load.isLoading}
        onPeriod={setPeriod}
        onImpact={setImpact}
        onReload={load.reload}
      />
      <EventPanelBody key={question} load={load} failures={FAILURES} loadingText={t("calendar.loading")}>
        {(window) => <CalendarEvents window={window} impact={impact} now={worldTime(Math.max(now, load.receivedAt))} />}
      </EventPanelBody>
    </Panel>
  );
}
