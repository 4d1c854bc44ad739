import { createStore } from "../state/storage/create-store";

export type DialogId = "tour" | "settings" | "about" | "selftest" | "layouts" | "connect" | "symbols";

interface ShellState {
  /**
   * The open dialogs, each with its initial view. Dialogs stay open during a sign-in. A sign-out closes the whole page.
   */
  dialogs: Partial<Record<DialogId, { view?: string }>>;
  notice: string | null;
}

export const SHELL_NOTICE_MS = 4000;

export const ShellStore = createStore<ShellState>(() => ({ dialogs: {}, notice: null }));

export function openDialog(id: DialogId, view?: string): void {
  ShellStore.setState(({ dialogs }) => ({ dialogs: { ...dialogs, [id]: view ? { view } : {} } }));
}

export function closeDialog(id: DialogId): void {
  ShellStore.setState((state) => {
    if (!state.dialogs[id]) return state;
    const { [id]: _closed, ...dialogs } = state.dialogs;
    return { dialogs };
  });
}

let noticeTimer: ReturnType<typeof setTimeout> | undefined;

/** Shows a warning at the bottom of the window for a few seconds. A new warning replaces the previous one. */
export function showShellNotice(notice: string): void {
  clearTimeout(noticeTimer);
  ShellStore.setState({ notice });
  noticeTimer = setTimeout(() => ShellStore.setState({ notice: null }), SHELL_NOTICE_MS);
}

export interface ShellDialogProps {
  open: boolean;
  onClose(): void;
  /** The view or tab that the dialog shows first. */
  view?: string | undefined;
}
