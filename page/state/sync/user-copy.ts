import { t } from "../../texts";
import { toast } from "../../ui/toast";
import { keepAsking } from "../poll";
import { bodyBytes, MAX_BODY_BYTES } from "../server/api-client";
import { workspacesApi } from "../server/user-routes";
import { openBase, readBase, writeBase } from "../storage/copy-base";
import { isSame } from "../storage/join";
import type { ServerCopy } from "../storage/server-copies";
import { steadyNow } from "../when";
import { mergeCopy, type SentUpload } from "./merge-copy";
import { readWorkspaces } from "./read-workspaces";

const UPLOAD_DELAY_MS = 3_000;
/** How long after an upload the sync checks whether another computer's simultaneous upload has replaced it. */
const CHECK_DELAY_MS = 5_000;
/**
 * The maximum number of checks after a change. Without this limit, two computers with conflicting changes could
 * overwrite each other's uploads forever.
 */
const MAX_CHECKS = 3;
/** How often a running terminal checks for changes that the user made on other computers. */
const LOOK_MS = 3 * 60_000;
/**
 * If the server's settings arrive later than this after the sign-in, the user is already working, so they are applied
 * only at the next sign-in. But if this computer has no settings of this user yet, they are applied in any case.
 */
const SETTLED_MS = 30_000;

/**
 * Syncs a local value with its copy on the server, at once and after each change, while the same user is signed in. The
 * copy is always read and merged before it is written, because the user's other computers write it, too. Returns a
 * function that ends the sync.
 */
export function keepUserCopy<T>(source: ServerCopy<T>): () => void {
  const isNewHere = readBase(source) === undefined;
  const begunAt = steadyNow();
  let base = openBase(source);
  /** The last upload. Undefined once the sync has checked whether the upload has arrived at the server. */
  let sent: SentUpload<T> | undefined;
  let wasRead = false;
  let isReplacing = false;
  let isTooLargeTold = false;
  let hasEnded = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stopAsking = () => {};
  let lastStep: Promise<unknown> = Promise.resolve();

  /** Merges the local value with the server's copy once. Returns true if something was uploaded. */
  const step = async (): Promise<boolean> => {
    if (hasEnded) return false;
    const copy = await load(source);
    if (hasEnded) return false;
    const before = source.read();
    const result = mergeCopy(source, { copy, ours: before, base, sent });
    const { merged, theirs, upload } = result;
    base = result.base;
    const isAtSignIn = !wasRead && (isNewHere || steadyNow() - begunAt < SETTLED_MS);
    const isTaken = isAtSignIn || !source.isTakenAtSignIn;
    if (isTaken && !isSame(merged, before)) replace(merged);
    wasRead = true;
    sent = undefined;

    const ours = source.read();
    if (upload) {
      // If the server's changes were added to the local value, make the server's value the base before the upload. If
      // the upload then fails, these changes don't count as local ones.
      if (isTaken && theirs !== null) remember(theirs);
      if (!fits(upload.body, upload.content)) return false;
      sent = { content: upload.content, ours, base };
      await (source.route ? source.route.save(upload.body) : workspacesApi.save(source.name, upload.body));
      if (hasEnded) return false;
    }
    remember(ours);
    return upload !== null;
  };
  /** Returns false and tells the user if the upload is too large. The main process would refuse it at every retry. */
  const fits = (content: unknown, value: T): boolean => {
    const isTooLarge = bodyBytes({ name: source.name, config: content, isDefault: false }) > MAX_BODY_BYTES;
    const text = source.tooLarge ?? (() => t("sync.copyFull"));
    if (isTooLarge && !isTooLargeTold) toast.show({ tone: "warning", duration: null, text: text(value) });
    isTooLargeTold = isTooLarge;
    return !isTooLarge;
  };
  const remember = (value: T) => {
    base = value;
    writeBase(source, value);
  };
  const replace = (value: T) => {
    isReplacing = true;
    try {
      source.replace(value);
    } finally {
      isReplacing = false;
    }
  };
  const sync = (checks = 0) => {
    timer = undefined;
    stopAsking();
    // Run one step after the other. Of two simultaneous uploads, the older could arrive last and replace the newer.
    const ask = () => {
      const next = lastStep.then(step, step);
      lastStep = next;
      return next;
    };
    stopAsking = keepAsking(ask, (hasUploaded) => {
      if (hasUploaded && checks < MAX_CHECKS) timer ??= setTimeout(() => sync(checks + 1), CHECK_DELAY_MS);
      else {
        sent = undefined;
        if (!source.isTakenAtSignIn) timer ??= setTimeout(sync, LOOK_MS);
      }
    });
  };

  const unwatch = source.watch(() => {
    if (isReplacing) return;
    clearTimeout(timer);
    timer = setTimeout(sync, source.delayMs ?? UPLOAD_DELAY_MS);
  });
  sync();
  return () => {
    hasEnded = true;
    unwatch();
    clearTimeout(timer);
    stopAsking();
  };
}

async function load<T>({ name, route }: ServerCopy<T>): Promise<unknown> {
  return route ? route.load() : (await readWorkspaces()).get(name);
}
