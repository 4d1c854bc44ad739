import { useEffect, useRef, useState } from "react";
import type { ExperienceLevel } from "../../../state/settings-store";
import { formatPrice } from "../../../ui";
import styles from "./VolumeProfile.module.css";
import type { ProfileZone, VolumeProfile } from "./volume-profile";

interface Props {
  profile: VolumeProfile;
  digits: number;
  level: ExperienceLevel;
}

/** Shows the price zones as bars, with the highest price at the top. */
export function VolumeProfileBars({ profile: { buckets, poc, maxBucketVolume }, digits, level }: Props) {
  const [ref, labelEvery] = useLabelSteps(buckets.length);
  const isPro = level === "pro";
  return (
    <ol ref={ref} className={styles.bars} data-volumes={isPro || undefined}>
      {buckets.toReversed().map((zone) => {
        const isPoc = poc !== null && zone.priceLow <= poc && poc < zone.priceHigh;
        const isLabelled = zone.index % labelEvery === 0;
        const volume = Math.round(zone.volume);
        const note = zone.isHvn ? " · HVN" : zone.isLvn ? " · LVN" : "";
        return (
          <li key={zone.index} data-tooltip={isPro ? `Vol ${volume}${note}` : undefined}>
            <span className={styles.price}>{isLabelled && formatPrice(zone.priceMid, digits)}</span>
            <span className={styles.lane}>
              <span
                className={styles.bar}
                style={{
                  width: `${Math.max(0.5, (zone.volume / (maxBucketVolume || 1)) * 100)}%`,
                  background: isPoc ? "#f4ba34" : colourOf(zone, level),
                }}
              >
                {isPoc && labelEvery === 1 && <b>POC</b>}
              </span>
            </span>
            {isPro && <span className={styles.volume}>{isLabelled && volume}</span>}
          </li>
        );
      })}
    </ol>
  );
}

function colourOf({ inValueArea, isHvn, isLvn }: ProfileZone, level: ExperienceLevel): string {
  if (isLvn && level === "pro") return "rgba(6,182,212,0.55)";
  if (isHvn && level !== "beginner") return "rgba(244,186,52,0.75)";
  return inValueArea ? "rgba(155,135,245,0.65)" : "rgba(155,135,245,0.30)";
}

/** Returns the ref for the list, and a number n: only every n-th row has room for its figures. */
function useLabelSteps(rows: number) {
  const ref = useRef<HTMLOListElement>(null);
  const [lines, setLines] = useState(rows);
  useEffect(() => {
    const list = ref.current;
    if (!list) return;
    const observer = new ResizeObserver(() => {
      const line = 1.1 * Number.parseFloat(getComputedStyle(list).fontSize);
      if (list.clientHeight > 0) setLines(Math.max(1, Math.floor(list.clientHeight / line)));
    });
    observer.observe(list);
    return () => observer.disconnect();
  }, []);
  return [ref, Math.max(1, Math.ceil(rows / lines))] as const;
}
