import { type ComponentType, lazy, Suspense, useRef } from "react";
import { closeDialog, type DialogId, ShellStore } from "./shell-store";

export interface ShellDialogProps {
  open: boolean;
  onClose(): void;
  /** The view or tab that the dialog opens on. */
  view?: string | undefined;
}

interface DialogRow {
  id: DialogId;
  /** Also there before the sign-in. */
  signedOut?: boolean;
  Dialog: ComponentType<ShellDialogProps>;
}

/** One row per dialog of the application; its code is loaded when it is first opened. */
export const DIALOGS: readonly DialogRow[] = [
  { id: "tour", Dialog: lazy(async () => ({ default: (await import("./dialogs/GuidedTour")).GuidedTour })) },
  {
    id: "settings",
    Dialog: lazy(async () => ({ default: (await import("./dialogs/SettingsDialog")).SettingsDialog })),
  },
  { id: "about", Dialog: lazy(async () => ({ default: (await import("./dialogs/AboutDialog")).AboutDialog })) },
  {
    id: "selftest",
    signedOut: true,
    Dialog: lazy(async () => ({ default: (await import("./dialogs/SelfTestDialog")).SelfTestDialog })),
  },
  {
    id: "layouts",
    Dialog: lazy(async () => ({ default: (await import("./dialogs/SavedLayoutsDialog")).SavedLayoutsDialog })),
  },
  { id: "connect", Dialog: lazy(async () => ({ default: (await import("./connect/ConnectDialog")).ConnectDialog })) },
  {
    id: "symbols",
    Dialog: lazy(async () => ({ default: (await import("./symbol-manager/SymbolManagerDialog")).SymbolManagerDialog })),
  },
];

/** Mounts a dialog when it is first opened and keeps it, so that it keeps what was typed while it is closed. */
export function ShellDialog({ id, Dialog }: DialogRow) {
  const request = ShellStore((state) => state.dialogs[id]);
  const view = useRef<string>(undefined);
  const opened = useRef(false);
  if (request) {
    opened.current = true;
    view.current = request.view;
  }
  if (!opened.current) return null;
  return (
    <Suspense fallback={null}>
      <Dialog open={request !== undefined} onClose={() => closeDialog(id)} view={view.current} />
    </Suspense>
  );
}
