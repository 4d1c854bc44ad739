import type { ComponentType } from "react";
import { LazyDialog } from "../controls/LazyDialog";
import type { ShellDialogProps } from "./shell-store";
import { closeDialog, type DialogId, ShellStore } from "./shell-store";

interface DialogRow {
  id: DialogId;
  /** True if the dialog can also be opened before the sign-in. */
  signedOut?: boolean;
  load: () => Promise<ComponentType<ShellDialogProps>>;
}

/** The dialogs of the program. The code of a dialog is loaded when the dialog is first opened. */
export const DIALOGS: readonly DialogRow[] = [
  { id: "tour", load: async () => (await import("./dialogs/GuidedTour")).GuidedTour },
  {
    id: "settings",
    load: async () => (await import("./dialogs/SettingsDialog")).SettingsDialog,
  },
  { id: "about", load: async () => (await import("./dialogs/AboutDialog")).AboutDialog },
  {
    id: "selftest",
    signedOut: true,
    load: async () => (await import("./dialogs/SelfTestDialog")).SelfTestDialog,
  },
  {
    id: "layouts",
    load: async () => (await import("./dialogs/SavedLayoutsDialog")).SavedLayoutsDialog,
  },
  { id: "connect", load: async () => (await import("./connect/ConnectDialog")).ConnectDialog },
  {
    id: "symbols",
    load: async () => (await import("./symbol-manager/SymbolManagerDialog")).SymbolManagerDialog,
  },
];

export function ShellDialog({ id, load }: DialogRow) {
  const request = ShellStore((state) => state.dialogs[id]);
  const dialog = { open: request !== undefined, onClose: () => closeDialog(id), view: request?.view };
  return <LazyDialog load={load} dialog={dialog} />;
}
