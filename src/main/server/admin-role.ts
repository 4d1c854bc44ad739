import { latest } from "../../page-api/latest";
import type { ApiFetchRequest, ApiFetchResult } from "../../page-api/types";
import { APP_URL } from "../config";

const REFRESH_MS = 15 * 60_000;

export interface AdminRole {
  /** Requests the role again, without waiting for the answer. */
  refresh(): void;
  /** Requests the role now, and then every 15 minutes. */
  start(): void;
  stop(): void;
}

/** Shows the menu's link to the admin page if the server says that the user is an administrator. */
export function createAdminRole(
  fetch: (request: ApiFetchRequest) => Promise<ApiFetchResult>,
  show: (admin: boolean) => void,
): AdminRole {
  let timer: NodeJS.Timeout | undefined;

  // Only the newest answer counts, because another user may have signed in since an older request.
  const question = latest();
  const refresh = () => {
    const isNewest = question();
    fetch({ url: `${APP_URL}/api/konto/rolle` }).then(
      ({ ok, data }) => isNewest() && show(ok === true && (data as { admin?: unknown } | null)?.admin === true),
      () => isNewest() && show(false),
    );
  };
  return {
    refresh,
    start() {
      refresh();
      timer = setInterval(refresh, REFRESH_MS);
    },
    stop: () => clearInterval(timer),
  };
}
