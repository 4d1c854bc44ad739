import { t } from "../../texts";
import { toast } from "../../ui/toast";

const TOAST = "storage-full";

/** Said once, until it is over. */
export function tellStorageFull(): void {
  toast.show({ id: TOAST, tone: "error", text: t("storage.full") });
}

export function endStorageFull(): void {
  toast.dismiss(TOAST);
}
