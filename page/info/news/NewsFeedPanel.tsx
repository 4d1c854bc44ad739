import { RotateCw } from "lucide-react";
import { useState } from "react";
import { useNow } from "../../state/use-now";
import { worldTime } from "../../state/when";
import { useT } from "../../texts";
import { IconButton, Panel, PanelToolbar, Segmented, ToolbarSpace } from "../../ui";
import { EventPanelBody } from "../events/EventPanelBody";
import { fetchNewsWindow } from "../events/event-client";
import { isRateLimited, useEventWindow } from "../events/use-event-window";
import { NewsItems } from "./NewsItems";

const PERIODS = [1, 7, 30, 90];
const REFRESH_MS = 300_000;
const CLOCK_MS = 30_000;

const FAILURES = {
  auth: "calendar.authUnavailable",
  rate_limited: "newsFeed.rateLimited",
  invalid: "newsFeed.invalid",
  offline: "newsFeed.offline",
};

/** Shows the news of the last days, newest first. */
export function NewsFeedPanel() {
  const t = useT();
  const now = useNow(CLOCK_MS);
  const [days, setDays] = useState(1);
  const load = useEventWindow({
    key: String(days),
    ask: (signal) => fetchNewsWindow(days, signal),
    everyMs: REFRESH_MS,
    endsSignedOut: true,
  });
  const isOff = isRateLimited(load.failure, now);
  return (
    <Panel>
      <PanelToolbar label={t("newsFeed.title")}>
        <Segmented
          size="small"
          label={t("newsFeed.title")}
          value={days}
          disabled={isOff}
          onChange={setDays}
          options={PERIODS.map((value) => ({
            value,
            label: t(value === 1 ? "newsFeed.pastDay" : "newsFeed.pastDays", { days: value }),
          }))}
        />
        <ToolbarSpace />
        <IconButton
          label={t("calendar.refresh")}
          icon={<RotateCw />}
          busy={load.isLoading}
          disabled={isOff}
          onClick={load.reload}
        />
      </PanelToolbar>
      <EventPanelBody key={days} load={load} failures={FAILURES} loadingText={t("newsFeed.loading")}>
        {(window) => (
          <NewsItems window={window} receivedAt={load.receivedAt} now={worldTime(Math.max(now, load.receivedAt))} />
        )}
      </EventPanelBody>
    </Panel>
  );
}
