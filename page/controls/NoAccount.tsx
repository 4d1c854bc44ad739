import type { ReactNode } from "react";
import { type AccountsKnown, noAccountText, useAccountsKnown } from "../state/accounts/accounts-known";
import { sendEvent } from "../state/window-events";
import { useT } from "../texts";
import { Button, EmptyState, LoadingState } from "../ui";

interface NoAccountProps {
  /** What is said once it is certain that there is none. */
  text: string;
  hint?: string;
  icon?: ReactNode;
  /** One line among others. */
  inline?: boolean;
  /** From who shows it only once accounts aren't on their way any more. */
  known?: AccountsKnown;
}

/** Stands where an account's figures would stand. To connect one is offered only where none is on its way. */
export function NoAccount({ text, hint, icon, inline = false, ...told }: NoAccountProps) {
  const t = useT();
  const asked = useAccountsKnown();
  const { known = asked } = told;
  const title = t(noAccountText(known, text));
  const connect = known === "known" && (
    <Button
      {...(inline ? { size: "small" } : { variant: "primary" })}
      onClick={() => sendEvent("brantel:open-connect")}
    >
      {t("chart.noBrokerButton")}
    </Button>
  );
  if (inline)
    return (
      <>
        {title} {connect}
      </>
    );
  if (known === "coming") return <LoadingState title={title} />;
  return <EmptyState icon={icon} title={title} hint={known === "known" && hint && t(hint)} action={connect} />;
}
