import { createRoot } from "react-dom/client";
import { SettingsStore } from "../state/settings-store";
import { readJson, writeText } from "../state/storage/local-storage";
import { setLanguage, t } from "../texts";
import { guardPresses, keepDialogPlaces, setWindowSeen } from "../ui";
import { AppShell } from "./AppShell";
import { ErrorBoundary } from "./ErrorBoundary";
import { learnAppVersion, reportRenderError } from "./error-report";

window.addEventListener("error", (event) => {
  // The chart library throws this error if a chart is removed while one of its timers is still running.
  if (!(event.error instanceof Error) || event.error.message !== "Object is disposed") return;
  const place = event.error.stack?.split("\n")[1]?.trim();
  console.warn("[charts] unterdrückter Dispose-Race (bekannt, gefixt in ChartPanel):", place);
  event.preventDefault();
});

const root = document.getElementById("root");
if (!root) throw new Error("missing #root element");
learnAppVersion();
guardPresses((wasCovered) => t(wasCovered ? "common.wasCovered" : "common.pressAgain"));
// The side buttons of a mouse would go back to the page that the window has shown before the terminal.
window.addEventListener("mouseup", (event) => event.button > 2 && event.preventDefault(), true);
window.terminal?.window.onState(({ seen }) => setWindowSeen(seen));
keepDialogPlaces({
  read: () => readJson("brantel-fensterposition-v1"),
  write: (places) => void writeText("brantel-fensterposition-v1", JSON.stringify(places)),
});
// If the language can't be loaded, the terminal is shown in German.
await setLanguage(SettingsStore.getState().locale).catch(console.error);
createRoot(root, {
  onCaughtError: (error, { componentStack }) => reportRenderError(error, componentStack),
}).render(
  <ErrorBoundary>
    <AppShell />
  </ErrorBoundary>,
);

// Almost every workspace has a chart. So load the code of the chart while the main process checks who is signed in.
import("./every-chart").catch(() => {});
