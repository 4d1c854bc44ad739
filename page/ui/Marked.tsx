import { ArrowLeft, Check, Cloud, Info, type LucideIcon, Monitor, Search, TriangleAlert, X } from "lucide-react";
import styles from "./Marked.module.css";

/** The icons to show instead of these signs, because some fonts draw a sign differently or as an empty box. */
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

/** Shows a text. If the text begins with one of the signs in `ICONS`, the icon is shown instead of the sign. */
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
