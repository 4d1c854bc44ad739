import { useState } from "react";
import type { BridgeKeyStatus } from "../../src/page-api/types";
import { useT } from "../texts";
import { Button, toast } from "../ui";

/** Whether the server doesn't know this computer any more; its accounts go on here and are missing everywhere else. */
export const isSignedOut = (key: BridgeKeyStatus | null): boolean => key?.reason === "key_revoked";

/** For its user alone to press: the computer comes back at the cost of the one that signed in longest ago. */
export function SignInComputer() {
  const t = useT();
  const [isBusy, setBusy] = useState(false);
  const signIn = async () => {
    setBusy(true);
    const result = await window.terminal?.bridge.renewKey().catch(() => undefined);
    setBusy(false);
    if (result?.ok) return;
    const needsUser = result?.reason === "auth_required";
    const text = t(needsUser ? "status.key.auth_required" : "status.computer.failed");
    toast.show({ id: "computer-sign-in", text, tone: "error" });
  };
  return (
    <Button size="small" busy={isBusy} title={t("status.computer.hint")} onClick={signIn}>
      {t("status.computer.signIn")}
    </Button>
  );
}
