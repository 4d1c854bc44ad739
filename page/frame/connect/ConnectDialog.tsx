import { Plug } from "lucide-react";
import { useEffect, useState } from "react";
import { useT } from "../../texts";
import { Dialog } from "../../ui";
import type { ShellDialogProps } from "../shell-store";
import { BridgeStatusView, DesktopConnectView } from "./BridgeViews";
import { ComingSoonView } from "./ComingSoonView";
import { ConnectHome } from "./ConnectHome";
import { CryptoKeyForm } from "./CryptoKeyForm";
import { type ExchangeTarget, INITIAL_CLOUD_STATE, loadCloudState, type PlannedProvider } from "./exchanges";
import { ManageConnectionsView } from "./ManageConnectionsView";

type View =
  | { kind: "home" | "desktop" | "manage" | "status" }
  | { kind: "cloud"; provider: PlannedProvider }
  | { kind: "crypto"; target: ExchangeTarget };

/**
 * The dialog for linking accounts: MetaTrader accounts through the local bridge, exchange accounts through the server.
 */
export function ConnectDialog({ open, onClose, view: initial }: ShellDialogProps) {
  const t = useT();
  const first = initial === "manage" || initial === "status" ? initial : "home";
  const [view, setView] = useState<View>({ kind: first });
  // Show the requested view when the dialog opens. While the dialog is open, change the view only if another one is
  // requested.
  useEffect(() => {
    if (open) setView({ kind: first });
  }, [open, first]);
  const { cloud, reload } = useCloudState(open);

  const home = () => setView({ kind: "home" });
  const close = () => {
    setView({ kind: first });
    onClose();
  };
  const [title, subtitle] = headOf(view, t);
  return (
    <Dialog
      open={open}
      onClose={close}
      dismiss="button"
      size="large"
      icon={<Plug />}
      title={title}
      subtitle={subtitle}
      closeLabel={t("connectDialog.close")}
    >
      {view.kind === "home" && (
        <ConnectHome
          cloud={cloud}
          onChanged={reload}
          onDesktop={() => setView({ kind: "desktop" })}
          onProvider={(provider) => setView({ kind: "cloud", provider })}
          onExchange={(target) => setView({ kind: "crypto", target })}
        />
      )}
      {view.kind === "desktop" && <DesktopConnectView onBack={home} onClose={close} />}
      {view.kind === "status" && <BridgeStatusView onBack={home} onClose={close} />}
      {view.kind === "manage" && (
        <ManageConnectionsView cloud={cloud} onCloudChanged={reload} onBack={home} onClose={close} />
      )}
      {view.kind === "cloud" && <ComingSoonView provider={view.provider} onBack={home} />}
      {view.kind === "crypto" && (
        <CryptoKeyForm target={view.target} cloud={cloud} onChanged={reload} onBack={home} onClose={close} />
      )}
    </Dialog>
  );
}

function headOf(view: View, t: ReturnType<typeof useT>): [title: string, subtitle: string] {
  switch (view.kind) {
    case "home":
      return [t("connectDialog.title"), t("connectDialog.subtitle")];
    case "desktop":
      return [t("connectDialog.desktopStepTitle"), t("connectDialog.desktopStepSubtitle")];
    case "manage":
      return [t("connectDialog.manageTitle"), t("connectDialog.manageSubtitle")];
    case "status":
      return [t("connectDialog.statusTitle"), t("connectDialog.statusSubtitle")];
    case "cloud": {
      const { i18nName, i18nKind } = view.provider;
      const name = t(`connectDialog.${i18nName}`);
      return [t("connectDialog.cryptoFormTitle", { name }), t(`connectDialog.${i18nKind}`)];
    }
    case "crypto":
      return [t("connectDialog.cryptoFormTitle", { name: view.target.name }), t("connectDialog.providerKindCrypto")];
  }
}

/**
 * Loads the exchanges and the user's links to them whenever the dialog opens, and after each call of `reload`. Ignores
 * an answer that arrives after a newer request was sent or the dialog was closed.
 */
function useCloudState(open: boolean) {
  const [cloud, setCloud] = useState(INITIAL_CLOUD_STATE);
  const [load, setLoad] = useState(0);
  useEffect(() => {
    if (!open) return;
    let current = true;
    void loadCloudState().then((news) => {
      if (current) setCloud((former) => ({ ...former, ...news }));
    });
    return () => {
      current = false;
    };
  }, [open, load]);
  return { cloud, reload: () => setLoad((count) => count + 1) };
}
