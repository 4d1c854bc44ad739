import { memo, useEffect, useRef } from "react";
import { ChartOverlaysContext } from "../chart/overlays";
import { ChartToolbar } from "../chart/toolbar/ChartToolbar";
import { failedLine, SafetyNet } from "../controls/SafetyNet";
import { PositionSectionsContext } from "../positions/open/sections";
import { setBridgeDataEnabled } from "../state/accounts/bridge-data";
import { faultText } from "../state/number-fault";
import { AuthStore } from "../state/server/auth-store";
import { SettingsStore } from "../state/settings-store";
import { applyTheme } from "../state/theme/apply-theme";
import { useEvent } from "../state/window-events";
import { menuTexts, setLanguage, useT } from "../texts";
import { MakerToastStack } from "../trading/crypto/maker/MakerToastStack";
import { Marked, NumberFaultText, Toaster } from "../ui";
import styles from "./AppShell.module.css";
import { CHART_OVERLAYS } from "./chart-overlays";
import { runCoachAction } from "./coach-actions";
import { DIALOGS, ShellDialog } from "./dialogs";
import { EventCountdown } from "./EventCountdown";
import { openFirstTour } from "./first-tour";
import { LoginScreen } from "./LoginScreen";
import { handleMenuCommand } from "./menu-commands";
import { POSITION_SECTIONS } from "./position-sections";
import { Residents } from "./residents";
import { openDialog, ShellStore } from "./shell-store";
import { SIGNED_IN_JOBS, startJobs } from "./signed-in-jobs";
import { StatusBar } from "./status-bar/StatusBar";
import { isVerdict } from "./status-bar/status-bar-rules";
import { UpdateBanner } from "./update-banner/UpdateBanner";
import { Workspace } from "./workspace/Workspace";

/**
 * The root component. Shows the terminal or the sign-in screen, or a loading text until the main process has answered
 * whether a user is signed in.
 */
export function AppShell() {
  const authenticated = AuthStore((state) => state.authenticated);
  const loading = AuthStore((state) => state.loading);
  const isSigningOut = AuthStore((state) => state.leaving === "signOut");
  useLook();
  useNativeMenu();
  useSignedInWork(authenticated);
  useEvent("brantel:coach-command", (detail) => runCoachAction(detail?.command));
  useEvent("brantel:open-connect", () => openDialog("connect", "home"));
  useEffect(() => void AuthStore.getState().init(), []);
  // The server may not have answered when the page started. So check the session again once the main process reports
  // that the server has answered.
  useEffect(
    () => window.terminal?.status?.onUpdate(({ state }) => isVerdict(state) && void AuthStore.getState().resume()),
    [],
  );

  const t = useT();
  const isKnown = useRef(false);
  if (!loading) isKnown.current = true;
  // Keep showing the terminal during a sign-in, so that a user whose session has expired can continue at the same
  // place.
  if (isSigningOut || !isKnown.current) return <div className={styles.loading}>{t("app.loading")}</div>;
  return (
    <NumberFaultText value={faultText}>
      <div className={styles.shell}>
        {authenticated ? <Terminal /> : <SignedOut />}
        <Toaster label={t("app.title")} closeLabel={t("common.close")}>
          {authenticated && <Notices />}
        </Toaster>
      </div>
    </NumberFaultText>
  );
}

/**
 * Memoized, because the shell is rendered again with every mouse move while the user picks a theme colour. The panels
 * needn't be rendered again.
 */
const Terminal = memo(function Terminal() {
  return (
    <ChartOverlaysContext value={CHART_OVERLAYS}>
      <Residents />
      <ChartToolbar onCommand={handleMenuCommand}>
        <SafetyNet fallback={failedLine}>
          <UpdateBanner ort="leiste" />
        </SafetyNet>
        <EventCountdown ort="leiste" />
      </ChartToolbar>
      <main className={styles.workspace}>
        <PositionSectionsContext value={POSITION_SECTIONS}>
          <Workspace />
        </PositionSectionsContext>
      </main>
      <SafetyNet fallback={failedLine}>
        <StatusBar />
      </SafetyNet>
      {DIALOGS.map((row) => (
        <ShellDialog key={row.id} {...row} />
      ))}
    </ChartOverlaysContext>
  );
});

function SignedOut() {
  return (
    <>
      <SafetyNet fallback={failedLine}>
        <UpdateBanner />
      </SafetyNet>
      <EventCountdown ort="streifen" />
      {DIALOGS.filter((row) => row.signedOut).map((row) => (
        <ShellDialog key={row.id} {...row} />
      ))}
      <main className={styles.workspace}>
        <LoginScreen />
      </main>
      <SafetyNet fallback={failedLine}>
        <StatusBar />
      </SafetyNet>
    </>
  );
}

function Notices() {
  const notice = ShellStore((state) => state.notice);
  return (
    <>
      {notice && (
        <div role="status" className={styles.notice}>
          <Marked text={`⚠ ${notice}`} />
        </div>
      )}
      <SafetyNet fallback={failedLine}>
        <MakerToastStack />
      </SafetyNet>
    </>
  );
}

function useLook(): void {
  const theme = SettingsStore((state) => state.theme);
  const customTheme = SettingsStore((state) => state.customTheme);
  const density = SettingsStore((state) => state.density);
  useEffect(() => {
    applyTheme(theme, customTheme);
    document.documentElement.dataset.density = density;
  }, [theme, customTheme, density]);
}

function useNativeMenu(): void {
  const locale = SettingsStore((state) => state.locale);
  useEffect(() => {
    void setLanguage(locale);
  }, [locale]);
  // Rebuild the native menu when `t` changes, not when the setting changes, because the texts of the new language are
  // loaded after the setting has changed.
  const t = useT();
  useEffect(() => {
    void window.terminal?.menu.rebuild(menuTexts()).catch(() => {});
  }, [t]);
  useEffect(() => window.terminal?.menu.onCommand((command) => handleMenuCommand(command.id)), []);
}

function useSignedInWork(authenticated: boolean): void {
  const userId = AuthStore((state) => state.userId);
  const hasSeenTour = SettingsStore((state) => state.hasSeenTour);
  useEffect(() => setBridgeDataEnabled(authenticated), [authenticated]);
  // The user's id may become known only after the sign-in. Then the jobs must start again, because they use the data of
  // this user.
  useEffect(() => (authenticated ? startJobs(SIGNED_IN_JOBS) : undefined), [authenticated, userId]);
  useEffect(() => (authenticated && !hasSeenTour ? openFirstTour() : undefined), [authenticated, hasSeenTour]);
  useEvent("brantel:open-symbol-manager", () => AuthStore.getState().authenticated && openDialog("symbols"));
  useEffect(() => {
    if (!authenticated) return;
    const onKey = (event: KeyboardEvent) => {
      if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== "l") return;
      event.preventDefault();
      openDialog("symbols");
    };
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [authenticated]);
}
