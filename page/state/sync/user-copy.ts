import { t } from "../../texts";
import { toast } from "../../ui/toast";
import { keepAsking } from "../poll";
import { bodyBytes, MAX_BODY_BYTES } from "../server/api-client";
import { workspacesApi } from "../server/user-routes";
import { openBase, readBase, writeBase } from "../storage/copy-base";
import { isSame } from "../storage/join";
import type { ServerCopy } from "../storage/server-copies";
import { steadyNow } from "../when";
import { readWorkspaces } from "./read-workspaces";

const UPLOAD_DELAY_MS = 3_000;
/** Another computer's upload that crossed ours has arrived by then. */
const CHECK_DELAY_MS = 5_000;
/** Two computers that changed the same thing at the same moment would otherwise correct each other for ever. */
const MAX_CHECKS = 3;
/** A terminal that runs for weeks learns what its user did elsewhere. */
const LOOK_MS = 3 * 60_000;
/** From the sign-in on. Then the user works with what his screen shows, however late the server answers. */
const SETTLED_MS = 30_000;

/**
 * Keeps one local value and its server copy in step while one user is signed in: at once, and after each change. The
 * copy is always read and joined before it is written, since his other computers write it too. Answers how to stop.
 */
export function keepUserCopy<T>(source: ServerCopy<T>): () => void {
  const isNewHere = readBase(source) === undefined;
  const begunAt = steadyNow();
  let base = openBase(source);
  /** The last upload, until the server is seen to have it: its answer may be lost, or another computer's crossed it. */
  let sent: { content: T; ours: T; before: T | undefined } | undefined;
  let wasRead = false;
  let isReplacing = false;
  let isTooLargeTold = false;
  let hasEnded = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stopAsking = () => {};
  let lastStep: Promise<unknown> = Promise.resolve();

  /** Answers whether something was uploaded. */
  const step = async (): Promise<boolean> => {
    if (hasEnded) return false;
    const copy = await load(source);
    if (hasEnded) return false;
    const theirs = copy === undefined ? null : source.accept(copy);
    if (sent?.before !== undefined && theirs !== null) {
      const hasArrived = isSame(source.join(sent.before, sent.content, theirs), theirs);
      base = hasArrived ? sent.ours : sent.before;
    }
    const before = source.read();
    const joined = theirs === null ? before : source.join(base ?? before, before, theirs);
    const isAtSignIn = !wasRead && (isNewHere || steadyNow() - begunAt < SETTLED_MS);
    const isTaken = isAtSignIn || !source.isTakenAtSignIn;
    if (isTaken && !isSame(joined, before)) replace(joined);
    wasRead = true;

    const ours = source.read();
    const content = source.forUpload?.(joined) ?? joined;
    // A damaged copy, or one of a later version, stays until there is something new to say.
    const known = theirs ?? (copy === undefined ? null : (base ?? ours));
    const hasNews = known === null ? !source.isEmpty(joined) : !isSame(content, known);
    sent = undefined;
    if (hasNews) {
      // What came from there just now is no news from here, whatever becomes of the upload.
      if (isTaken && theirs !== null) remember(theirs);
      const upload = source.withUnknown?.(content, copy) ?? content;
      if (!fits(upload, content)) return false;
      sent = { content, ours, before: base };
      await (source.route ? source.route.save(upload) : workspacesApi.save(source.name, upload));
      if (hasEnded) return false;
    }
    remember(ours);
    return hasNews;
  };
  /** The host refuses more, however often it is asked. */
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
    // One after the other: of two uploads at a time the older could arrive last, and stay.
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
