import type { ReactNode } from "react";
import { type AccountsKnown, noAccountText, useAccountsKnown } from "../state/accounts/accounts-known";
import { sendEvent } from "../state/window-events";
import { useT } from "../texts";
import { Button, EmptyState, LoadingState } from "../ui";
import { useClosedMetaTraders } from "./use-closed-metatraders";

interface NoAccountProps {
  /** The key of the text that is shown once it is certain that the user has no account. */
  text: string;
  hint?: string;
  icon?: ReactNode;
  /** Shows only a line of text and a small button. */
  inline?: boolean;
  /** Whether the user's accounts are known yet. Default: the current value of `useAccountsKnown`. */
  known?: AccountsKnown;
}

/** Replaces figures that need an account. Offers to connect an account only if the user certainly has none. */
export function NoAccount({ text, hint, icon, inline = false, ...told }: NoAccountProps) {
  const t = useT();
  const asked = useAccountsKnown();
  const closed = useClosedMetaTraders();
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
  return (
    <EmptyState icon={icon} title={title} hint={known === "known" && (closed ?? (hint && t(hint)))} action={connect} />
  );
}
