import { ChevronDown, ChevronUp, TriangleAlert, Zap } from "lucide-react";
import { useState } from "react";
import { AuthStore } from "../../state/server/auth-store";
import { useToday } from "../../state/use-now";
import { sendEvent } from "../../state/window-events";
import { useT } from "../../texts";
import { formatTimeOfDay } from "../../texts/times";
import { Button, Cut, classes, IconButton, Popover } from "../../ui";
import { type EventLoad, isRateLimited } from "../events/use-event-window";
import styles from "./Banner.module.css";
import { isBannerMinimised, saveBannerMinimised } from "./banner-storage";
import { headlineOf } from "./banner-texts";
import { CalendarAge } from "./CalendarAge";
import { CountdownDetails } from "./CountdownDetails";
import { type Countdown, useBanner } from "./use-banner";
import { usePulse } from "./use-pulse";

interface Props {
  /** "streifen" is a strip across the window. "leiste" is a line in the toolbar, with the details in a pop-up. */
  ort?: "streifen" | "leiste";
  onOpenCalendar?: () => void;
}

const openCalendarPanel = () => sendEvent("brantel:open-panel", { id: "calendar" });

/** Shows a countdown to an economic event, and its result for half an hour. Warns if the calendar can't be loaded. */
export function NewsCountdownBanner({ ort = "streifen", onOpenCalendar = openCalendarPanel }: Props) {
  const { load, now, countdown, isBlind } = useBanner();
  if (!countdown) return isBlind && <OutOfService load={load} now={now} isLine={ort === "leiste"} />;
  const Form = ort === "leiste" ? ToolbarForm : StripForm;
  return <Form countdown={countdown} onOpenCalendar={onOpenCalendar} />;
}

interface FormProps {
  countdown: Countdown;
  onOpenCalendar(): void;
}

function ToolbarForm({ countdown, onOpenCalendar }: FormProps) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  const label = t(isOpen ? "news.bannerMinimieren" : "news.bannerAufklappen");
  return (
    <CompactLine countdown={countdown}>
      <Popover
        label={t("news.ariaWarning")}
        className={styles.popover}
        align="end"
        open={isOpen}
        onOpenChange={setOpen}
        trigger={<IconButton size="small" label={label} icon={isOpen ? <ChevronUp /> : <ChevronDown />} />}
      >
        <CountdownDetails countdown={countdown} onOpenCalendar={onOpenCalendar} onMinimise={() => setOpen(false)} />
      </Popover>
    </CompactLine>
  );
}

function StripForm({ countdown, onOpenCalendar }: FormProps) {
  const t = useT();
  const [isMini, setMini] = useState(isBannerMinimised);
  const change = (next: boolean) => {
    setMini(next);
    saveBannerMinimised(next);
  };
  if (!isMini)
    return (
      <div className={styles.strip}>
        <CountdownDetails countdown={countdown} onOpenCalendar={onOpenCalendar} onMinimise={() => change(true)} />
      </div>
    );
  return (
    <CompactLine countdown={countdown}>
      <Button size="small" onClick={() => change(false)}>
        {t("news.bannerAufklappen")}
      </Button>
    </CompactLine>
  );
}

function CompactLine({ countdown, children }: { countdown: Countdown; children: React.ReactNode }) {
  const { title, rest } = headlineOf(useT(), countdown);
  const bolt = usePulse(countdown.status === "imminent");
  return (
    <div className={styles.line} data-status={countdown.status} data-tooltip={`${title} ${rest}`}>
      <Zap ref={bolt} className={styles.bolt} />
      <span className={styles.name}>
        <Cut>
          <bdi>{title}</bdi>
        </Cut>
      </span>{" "}
      <Cut className={styles.rest}>{rest}</Cut>
      <CalendarAge age={countdown.age} isShort />
      {children}
    </div>
  );
}

/** Says that the terminal can't warn of events at the moment. An empty banner would look as if there were no events. */
function OutOfService({ load, now, isLine }: { load: EventLoad<unknown>; now: number; isLine: boolean }) {
  const t = useT();
  const today = useToday();
  const { failure, nextTryAt, reload } = load;
  const isSignedIn = AuthStore((state) => state.authenticated);
  const isSigningIn = AuthStore((state) => state.loading);
  const needsSignIn = failure?.reason === "auth";
  const signInHint = isSignedIn ? "news.blindHintAuth" : "news.blindHintSignedOut";
  const hint = [
    t(needsSignIn ? signInHint : failure ? "news.blindHintOffline" : "news.blindHintIncomplete"),
    failure?.reason === "rate_limited" && `${t("calendar.rateLimited")}.`,
    nextTryAt !== null && `${t("news.nextTry", { time: formatTimeOfDay(nextTryAt, today) })}.`,
  ]
    .filter(Boolean)
    .join(" ");
  const { login, resume } = AuthStore.getState();
  const signIn = () => login().then(reload, reload);
  return (
    <div
      role="status"
      aria-label={t("news.blindAria")}
      className={classes(styles.line, !isLine && styles.wide)}
      data-status="blind"
    >
      <TriangleAlert className={styles.bolt} />
      <Cut className={styles.blindTitle}>
        <span data-tooltip={isLine ? hint : undefined}>{t("news.blindTitle")}</span>
      </Cut>
      {!isLine && <Cut className={styles.blindHint}>{hint}</Cut>}
      <Button
        size="small"
        disabled={isSigningIn || isRateLimited(failure, now)}
        title={hint}
        onClick={needsSignIn ? signIn : isSignedIn ? reload : resume}
      >
        {t(needsSignIn ? "news.relogin" : "news.retry")}
      </Button>
    </div>
  );
}
