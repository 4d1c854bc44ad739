import type { ExperienceLevel } from "../../../state/settings-store";
import { formatPrice, formatShort } from "../../../ui";
import styles from "./VolumeProfile.module.css";
import type { VolumeProfile } from "./volume-profile";

interface Props {
  profile: VolumeProfile;
  digits: number;
  level: ExperienceLevel;
}

export const ProfileLevels = ({ profile: { poc, vah, val, totalVolume }, digits, level }: Props) => (
  <dl className={styles.levels}>
    <ProfileLevelChip label="POC" value={poc} digits={digits} color="#f4ba34" />
    <ProfileLevelChip label="VAH" value={vah} digits={digits} color="#9b87f5" />
    <ProfileLevelChip label="VAL" value={val} digits={digits} color="#9b87f5" />
    {level === "pro" && (
      <div className={styles.total}>
        <dt>Gesamt-Vol:</dt>
        <dd>{formatShort(totalVolume)}</dd>
      </div>
    )}
  </dl>
);

interface ChipProps {
  label: string;
  value: number | null;
  digits: number;
  color: string;
}

const ProfileLevelChip = ({ label, value, digits, color }: ChipProps) => (
  <div>
    <dt className={styles.chip} style={{ background: color }}>
      {label}
    </dt>
    <dd>{formatPrice(value, digits)}</dd>
  </div>
);
