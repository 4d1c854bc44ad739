import { useT } from "../../../texts";
import { Notice } from "../../../ui";
import type { Outcome } from "./confirmation-desk";

export function OutcomeNotice({ outcome }: { outcome: Outcome }) {
  const t = useT();
  switch (outcome.kind) {
    case "sent":
      return (
        <div role="status">
          <Notice tone="success">{t("whale.gesendet")}</Notice>
        </div>
      );
    case "gone":
      return <Notice tone="warning">{t("whale.nichtMehrOffen")}</Notice>;
    case "expired":
      return <Notice tone="danger">{t("whale.abgelaufen")}</Notice>;
    case "unreachable":
      return <Notice tone="danger">{t("whale.nichtGesendet")}</Notice>;
    case "failed":
      return (
        <Notice tone="danger">
          {t("whale.fehler")}: {outcome.reason}
        </Notice>
      );
    default:
      return null;
  }
}
