import { type ComponentType, useRef } from "react";
import { useT } from "../texts";
import { Dialog, useLoaded } from "../ui";
import { FailedPart, SafetyNet } from "./SafetyNet";

interface DialogState {
  open: boolean;
  onClose(): void;
}

interface Props<P extends DialogState> {
  load: () => Promise<ComponentType<P>>;
  dialog: P;
}

/**
 * Loads a dialog when it is first opened, and then keeps it mounted, so that the user's input isn't lost when it
 * closes. While the dialog is closed, it keeps the props with which it was last open.
 */
export function LazyDialog<P extends DialogState>({ load, dialog }: Props<P>) {
  const opened = useRef<P>(undefined);
  if (dialog.open) opened.current = dialog;
  if (!opened.current) return null;
  const { open, onClose } = dialog;
  return (
    <SafetyNet fallback={(again) => <FailedDialog open={open} onClose={onClose} again={again} />}>
      <Content load={load} dialog={{ ...opened.current, open }} />
    </SafetyNet>
  );
}

function Content<P extends DialogState>({ load, dialog }: Props<P>) {
  const Loaded = useLoaded(load);
  return Loaded ? <Loaded {...dialog} /> : null;
}

function FailedDialog({ open, onClose, again }: DialogState & { again: () => void }) {
  const t = useT();
  return (
    <Dialog open={open} onClose={onClose} title={t("app.title")} closeLabel={t("common.close")} size="small">
      <FailedPart again={again} />
    </Dialog>
  );
}
