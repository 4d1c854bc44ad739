import { createRoot } from "react-dom/client";
import { SettingsStore } from "../state/settings-store";
import { readJson, writeText } from "../state/storage/local-storage";
import { setLanguage, t } from "../texts";
import { guardPresses, keepDialogPlaces, setWindowSeen } from "../ui";
import { AppShell } from "./AppShell";
import { ErrorBoundary } from "./ErrorBoundary";
import { learnAppVersion, reportRenderError } from "./error-report";

window.addEventListener("error", (event) => {
  // The chart kit says this of a chart that was removed while one of its own timers still ran.
  if (!(event.error instanceof Error) || event.error.message !== "Object is disposed") return;
  const place = event.error.stack?.split("\n")[1]?.trim();
  console.warn("[charts] unterdrückter Dispose-Race (bekannt, gefixt in ChartPanel):", place);
  event.preventDefault();
});

const root = document.getElementById("root");
if (!root) throw new Error("missing #root element");
learnAppVersion();
guardPresses(() => t("common.pressAgain"));
window.terminal?.window.onState(({ seen }) => setWindowSeen(seen));
keepDialogPlaces({
  read: () => readJson("brantel-fensterposition-v1"),
  write: (places) => void writeText("brantel-fensterposition-v1", JSON.stringify(places)),
});
// What fails here leaves the terminal in German.
await setLanguage(SettingsStore.getState().locale).catch(console.error);
createRoot(root, {
  onCaughtError: (error, { componentStack }) => reportRenderError(error, componentStack),
}).render(
  <ErrorBoundary>
    <AppShell />
  </ErrorBoundary>,
);

// Hardly a workspace has no chart: its code comes while the host still finds out who is signed in.
import("./every-chart").catch(() => {});
