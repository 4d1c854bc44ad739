import { ArrowLeft, Check, Cloud, Info, type LucideIcon, Monitor, Search, TriangleAlert, X } from "lucide-react";
import styles from "./Marked.module.css";

/** Signs that texts begin with, and the icons in their place: fonts draw them each in its own way, or as an empty box. */
const ICONS: Readonly<Record<string, LucideIcon>> = {
  "⚠": TriangleAlert,
  ℹ: Info,
  "✓": Check,
  "✗": X,
  "✕": X,
  "☁": Cloud,
  "🖥": Monitor,
  "🔍": Search,
  "←": ArrowLeft,
};

/** A text whose first sign, if it has one, is shown as an icon. */
export function Marked({ text }: { text: string }) {
  const [sign = ""] = text;
  const Icon = Object.hasOwn(ICONS, sign) ? ICONS[sign] : undefined;
  if (!Icon) return text;
  return (
    <span>
      <Icon className={styles.mark} />
      {text.slice(sign.length).replace(/^[\uFE0E\uFE0F\s]+/, "")}
    </span>
  );
}
