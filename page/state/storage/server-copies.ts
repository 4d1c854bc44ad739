/**
 * Describes a part of the user's data that is synced with a copy on the server. Each store registers its description at
 * the end of its own file, which may be loaded long after the sign-in.
 */
export interface ServerCopy<T> {
  /**
   * The server stores the copy as a workspace with this name, unless `route` is set. The name is also a part of the
   * localStorage key of the base, which is the value that was last in sync with the server (see `openBase`).
   */
  name: string;
  read(): T;
  /** Replaces the local value with a merged one. */
  replace(value: T): void;
  /** Calls `changed` on every change of the local value. Returns a function that ends the subscription. */
  watch(changed: () => void): () => void;
  /** Returns the valid content of the server's copy, or null if the copy is damaged. */
  accept(copy: unknown): T | null;
  /** Merges the local value `ours` with the server's value `theirs`. `base` is the value before both changes. */
  join(base: T, ours: T, theirs: T): T;
  isEmpty(value: T): boolean;
  /** Returns false if the storage lost the value, so that a missing value doesn't count as deleted. Default: true. */
  isStored?(): boolean;
  /** Returns the part of the value that is uploaded. Default: the whole value. */
  forUpload?(value: T): T;
  /** Returns the message for a value that is too large to upload. Default: a general message. */
  tooLarge?(value: T): string;
  /**
   * Returns `value` plus the entries of the server's `copy` that `accept` skipped as invalid. They must not get lost,
   * because a later version of the program may be able to read them.
   */
  withUnknown?(value: T, copy: unknown): unknown;
  /**
   * True if changes from other computers are applied only at sign-in, and never while the user works. This is for
   * settings that change how the screen looks.
   */
  isTakenAtSignIn?: boolean;
  /**
   * Loads and saves the copy through a server route of its own. Default: the server stores the copy as a workspace (see
   * `name`). `load` resolves to undefined if there is no copy yet.
   */
  route?: { load(): Promise<unknown>; save(value: unknown): Promise<unknown> };
  /** The time from the last change to the upload. Default: 3000 ms. */
  delayMs?: number;
}

// biome-ignore lint/suspicious/noExplicitAny: each copy uses one type throughout, and the sync only passes values on
export type AnyCopy = ServerCopy<any>;

const copies: AnyCopy[] = [];
const followers = new Set<(copy: AnyCopy) => void>();

export const registeredCopies: readonly AnyCopy[] = copies;

export function registerServerCopy<T>(copy: ServerCopy<T>): void {
  copies.push(copy);
  for (const follower of followers) follower(copy);
}

/** Calls `follower` for every copy that is or will be registered. Returns a function that ends the subscription. */
export function followCopies(follower: (copy: AnyCopy) => void): () => void {
  followers.add(follower);
  for (const copy of [...copies]) follower(copy);
  return () => void followers.delete(follower);
}
