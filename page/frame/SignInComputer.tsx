import { useState } from "react";
import { mayRenewKey } from "../../src/page-api/kept-out";
import { useT } from "../texts";
import { Button, toast } from "../ui";

/**
 * The button that signs this computer in. Only the user may press it, because the server may then sign out another
 * computer: the one that signed in longest ago.
 */
export function SignInComputer({ reason }: { reason: string }) {
  const t = useT();
  const [isBusy, setBusy] = useState(false);
  if (!mayRenewKey(reason)) return null;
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
    <Button size="small" busy={isBusy} title={t(`status.key.${reason}`)} onClick={signIn}>
      {t("status.computer.signIn")}
    </Button>
  );
}
