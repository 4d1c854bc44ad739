import { workspacesApi } from "../server/user-and-market-routes";
import { isRecord } from "../storage/create-store";
import { readJson, writeText } from "../storage/local-storage";
import { USER_MARK_PREFIX } from "../storage/user-storage";
import type { ServerCopy } from "./registry";

const UPLOAD_DELAY_MS = 3_000;

export interface UserCopy {
  /** The server's copy has been read; undefined when it has none. Until then nothing is uploaded. */
  serverCopyRead(copy: unknown): void;
  end(): void;
}

/**
 * Keeps one local value and its server copy in step while one user is signed in. The three rules that save his work:
 * it belongs to him alone, nothing is uploaded before his server copy was read, and what has not arrived at the server
 * is marked in the storage, so that a later start joins it with the server's copy in place of dropping it.
 */
export function keepUserCopy<T>(source: ServerCopy<T>, userId: string): UserCopy {
  const mark = unsavedMark(source.name, userId);
  let wasRead = false;
  let replacing = false;
  let ended = false;
  let changes = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let sending = false;
  let sendAgain = false;

  const upload = async () => {
    // Of two at a time the older could arrive last, and stay.
    sendAgain = sending;
    if (sending) return;
    sending = true;
    const sent = changes;
    const isSaved = await save(source).then(
      () => true,
      () => false,
    );
    sending = false;
    if (ended) return;
    if (isSaved && sent === changes) mark.clear();
    if (sendAgain) void upload();
  };
  const unwatch = source.watch((part, canWait) => {
    if (replacing) return;
    changes += 1;
    mark.set(part);
    if (!wasRead || canWait) return;
    clearTimeout(timer);
    timer = setTimeout(() => void upload(), source.delayMs ?? UPLOAD_DELAY_MS);
  });

  return {
    serverCopyRead(copy) {
      const server = copy === undefined ? null : source.accept(copy);
      const { unsaved, parts } = mark.read();
      if (server !== null) {
        replacing = true;
        try {
          source.replace(unsaved ? source.join(server, source.read(), parts) : server);
        } catch (error) {
          console.error(`[workspace] ${source.name} could not be restored:`, error);
          return;
        } finally {
          replacing = false;
        }
      }
      wasRead = true;
      mark.serverSeen();
      const isFirst = copy === undefined && !source.isEmpty(source.read());
      if (isFirst) mark.set();
      if (unsaved || isFirst) void upload();
    },
    end() {
      ended = true;
      unwatch();
      clearTimeout(timer);
    },
  };
}

async function save<T>({ name, route, read, forUpload }: ServerCopy<T>): Promise<void> {
  const value = read();
  const content = forUpload ? forUpload(value) : value;
  await (route ? route.save(content) : workspacesApi.save(name, content));
}

/**
 * The mark outlives the run. Single parts are noted only once the server's copy was seen on this machine: what a new
 * machine writes by itself at its first start must not win over the user's settings.
 */
function unsavedMark(name: string, userId: string) {
  const key = `${USER_MARK_PREFIX}${name}`;
  const stored = readJson(key);
  const own = isRecord(stored) && stored.userId === userId ? stored : null;
  let known = own !== null && own.known === true;
  let unsaved = own?.unsaved === true;
  const parts = new Set<string>(Array.isArray(own?.parts) ? own.parts : []);
  const write = () => void writeText(key, JSON.stringify({ userId, known, unsaved, parts: [...parts] }));
  return {
    read: () => ({ unsaved, parts: [...parts] }),
    set(part?: string): void {
      const news = !unsaved || (known && part !== undefined && !parts.has(part));
      unsaved = true;
      if (known && part !== undefined) parts.add(part);
      // A drag changes its drawing many times a second: the mark is written once.
      if (news) write();
    },
    serverSeen(): void {
      known = true;
      write();
    },
    clear(): void {
      unsaved = false;
      parts.clear();
      write();
    },
  };
}
