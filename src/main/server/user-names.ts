import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { app } from "electron";
import { isRecord } from "../../page-api/is-record";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import { patiently } from "../patient-files";

/** A user who has signed in on this computer. */
interface KnownUser {
  /** The user's data on this computer is stored under this name, so the name never changes. */
  name: string;
  /** The id and the e-mail address that the server sent last. Null if the server has never sent them. */
  id: string | null;
  email: string | null;
}

const MAX_LENGTH = 128;
const OWNER_ONLY = 0o600;

/**
 * Creates a function that returns the name of the signed-in user, or null if the server's answer names nobody. A new
 * user's name is the id, or else the e-mail address, with a number if an earlier user already has this name. Some
 * servers send only one of them, or start to send the id later. So the known users are stored: a user keeps the first
 * name, and finds the same data after every sign-in.
 */
export function createUserNames(folder: () => string): (sent: unknown) => Promise<string | null> {
  const path = () => join(folder(), "user-names.json");
  let known: readonly KnownUser[] = [];
  let reading: Promise<void> | undefined;

  async function read(): Promise<void> {
    try {
      await patiently(() => {
        const stored: unknown = JSON.parse(readFileSync(path(), "utf8"));
        known = Array.isArray(stored) ? stored.filter(isKnownUser) : [];
      });
    } catch {
      // Ignore the error: nobody has signed in yet, or the file is damaged.
    }
  }

  async function write(): Promise<void> {
    const temporary = `${path()}.tmp`;
    try {
      await patiently(() => {
        writeFileSync(temporary, JSON.stringify(known), { mode: OWNER_ONLY });
        renameSync(temporary, path());
      });
    } catch (failure) {
      warn("auth", "the names of the users can't be written:", messageOf(failure));
    }
  }

  return async (sent) => {
    const { id, email } = isRecord(sent) ? sent : {};
    reading ??= read();
    await reading;
    const user = identify(known, textOf(id), textOf(email)?.toLowerCase() ?? null);
    if (!user) return null;
    const next = [user, ...known.filter(({ name }) => name !== user.name)];
    const isNew = JSON.stringify(next) !== JSON.stringify(known);
    known = next;
    if (isNew) void write();
    return user.name;
  };
}

export const userNameOf = createUserNames(() => app.getPath("userData"));

/**
 * Returns the user with this id or e-mail address. The last user who signed in comes first in `known`, because an
 * address can pass on to another user. For the same reason, the address isn't enough if it belongs to another id.
 */
function identify(known: readonly KnownUser[], id: string | null, email: string | null): KnownUser | null {
  const user =
    known.find((other) => id !== null && other.id === id) ??
    known.find((other) => email !== null && other.email === email && (id === null || other.id === null));
  const wanted = id ?? email;
  // The address can be the name of an earlier user who has another address now, and whose data must stay private.
  const isTaken = known.some((other) => other.name === wanted);
  const name = user?.name ?? (isTaken ? `${wanted} ${known.length}` : wanted);
  return name === null ? null : { name, id: id ?? user?.id ?? null, email: email ?? user?.email ?? null };
}

const isKnownUser = (entry: unknown): entry is KnownUser => isRecord(entry) && typeof entry.name === "string";

const textOf = (value: unknown): string | null =>
  typeof value === "string" && value.length >= 1 && value.length <= MAX_LENGTH ? value : null;
