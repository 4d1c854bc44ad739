import { t } from "../../texts";
import { toast } from "../../ui/toast";

const TOAST = "storage-full";

/** Shows one message, however often this function is called. The message stays until `endStorageFull` is called. */
export function tellStorageFull(): void {
  toast.show({ id: TOAST, tone: "error", text: t("storage.full") });
}

export function endStorageFull(): void {
  toast.dismiss(TOAST);
}
