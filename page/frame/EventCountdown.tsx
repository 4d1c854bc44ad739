import { failedLine, SafetyNet } from "../controls/SafetyNet";
import { useLoaded } from "../ui";

const load = async () => (await import("../info/banner/NewsCountdownBanner")).NewsCountdownBanner;

/** The countdown to economic events. "leiste" is its form for the toolbar, "streifen" is a strip across the window. */
export const EventCountdown = ({ ort }: { ort: "streifen" | "leiste" }) => (
  <SafetyNet fallback={failedLine}>
    <Countdown ort={ort} />
  </SafetyNet>
);

function Countdown({ ort }: { ort: "streifen" | "leiste" }) {
  const Banner = useLoaded(load);
  return Banner && <Banner ort={ort} />;
}
