import { t } from "../../texts";
import { toast } from "../../ui/toast";
import { keepAsking } from "../poll";
import { bodyBytes, MAX_BODY_BYTES } from "../server/api-client";
import { LIST_LAG_MS } from "../server/list-lag";
import { workspacesApi } from "../server/user-routes";
import { uploadAge } from "../storage/copy-base";
import type { ServerCopy } from "../storage/server-copies";
import { openLocalSide } from "./local-side";
import type { Upload } from "./merge-copy";
import { readWorkspaces } from "./read-workspaces";

const UPLOAD_DELAY_MS = 3_000;
/**
 * How long after an upload the sync checks whether another computer's simultaneous upload has replaced it. That
 * computer may have merged an old list, and the list that this check gets may be old, too. Both computers also need
 * time for their requests, so this is longer than two delays.
 */
const CHECK_DELAY_MS = 5 * LIST_LAG_MS;
/**
 * The maximum number of checks after a change. Without this limit, two computers with conflicting changes could
 * overwrite each other's uploads forever.
 */
const MAX_CHECKS = 3;
/** How often a running terminal checks for changes that the user made on other computers. */
const LOOK_MS = 3 * 60_000;

/**
 * Syncs a local value with its copy on the server, at once and after each change, while the same user is signed in. The
 * copy is always read and merged before it is written, because the user's other computers write it, too. Returns a
 * function that ends the sync.
 */
export function keepUserCopy<T>(source: ServerCopy<T>): () => void {
  const local = openLocalSide(source);
  const fits = sizeCheck(source);
  let hasEnded = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stopAsking = () => {};
  let lastStep: Promise<unknown> = Promise.resolve();

  /** Merges the local value with the server's copy once. Returns true if something was uploaded. */
  const step = async (): Promise<boolean> => {
    if (hasEnded) return false;
    const copy = await load(source);
    const upload = hasEnded ? null : local.merge(copy);
    if (!fits(upload)) return false;
    await save(source, upload);
    // After the end of the sync, the storage may already contain another user's data.
    if (!hasEnded) local.noteUploaded();
    return true;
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
        local.endChecks();
        if (!source.isTakenAtSignIn) timer ??= setTimeout(sync, LOOK_MS);
      }
    });
  };

  const unwatch = local.watch(() => {
    clearTimeout(timer);
    timer = setTimeout(sync, source.delayMs ?? UPLOAD_DELAY_MS);
  });
  // If the page was loaded again right after an upload, the server's lists may still lack this upload. The uploaded
  // entries would then count as deleted on another computer, so wait first.
  const waitMs = LIST_LAG_MS - uploadAge(source);
  if (waitMs > 0) timer = setTimeout(sync, waitMs);
  else sync();
  return () => {
    hasEnded = true;
    unwatch();
    clearTimeout(timer);
    stopAsking();
  };
}

const load = async <T>({ name, route }: ServerCopy<T>): Promise<unknown> =>
  route ? route.load() : (await readWorkspaces()).get(name);

const save = <T>({ name, route }: ServerCopy<T>, { body }: Upload<T>): Promise<unknown> =>
  route ? route.save(body) : workspacesApi.save(name, body);

/**
 * Returns a function that returns true if there is an upload that isn't too large. The main process would refuse a
 * larger one at every retry, so the user gets a message. The message is updated while the user deletes entries, and
 * disappears once the others fit. If the user closes it, it isn't shown again for the same problem.
 */
function sizeCheck<T>({ name, tooLarge = () => t("sync.copyFull") }: ServerCopy<T>) {
  const id = `copy-full:${name}`;
  let isTold = false;
  return (upload: Upload<T> | null): upload is Upload<T> => {
    const isTooLarge = upload !== null && bodyBytes({ name, config: upload.body, isDefault: false }) > MAX_BODY_BYTES;
    if (!isTooLarge) toast.dismiss(id);
    else if (!isTold || toast.list().some((shown) => shown.id === id))
      toast.show({ id, tone: "warning", duration: null, text: tooLarge(upload.content) });
    isTold = isTooLarge;
    return upload !== null && !isTooLarge;
  };
}
