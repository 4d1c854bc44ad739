/**
 * Something of the user's that the server keeps a copy of. The sync knows no store by name: a store describes its copy
 * here, at the end of its own file, and may do so long after the sign-in.
 */
export interface ServerCopy<T> {
  /** The reserved workspace that holds the copy; also names what this machine remembers of it. */
  name: string;
  read(): T;
  /** Puts a joined value in place. */
  replace(value: T): void;
  /** Calls back at each change. Answers how to stop. */
  watch(changed: () => void): () => void;
  /** Null for a damaged copy: the local value then stays. */
  accept(copy: unknown): T | null;
  /** `base` is the local value at the time when all of it was at the server. */
  join(base: T, ours: T, theirs: T): T;
  isEmpty(value: T): boolean;
  /** False when the storage lost the value: its absence then is no deletion. Always true when absent. */
  isStored?(): boolean;
  /** What of the value is sent; all of it when absent. */
  forUpload?(value: T): T;
  /** What the user hears when the server takes no more; that some of his work doesn't fit when absent. */
  tooLarge?(value: T): string;
  /** Adds what `accept` left out of the copy: a later version on another computer may know it. */
  withUnknown?(value: T, copy: unknown): unknown;
  /**
   * For what decides how the screen looks: a change made on another computer is taken over with the sign-in, never while
   * the user works.
   */
  isTakenAtSignIn?: boolean;
  /** For a copy with a route of its own in place of a reserved workspace. `load` answers undefined when there is none. */
  route?: { load(): Promise<unknown>; save(value: unknown): Promise<unknown> };
  /** From the last change to the upload; 3000 ms when absent. */
  delayMs?: number;
}

// biome-ignore lint/suspicious/noExplicitAny: each copy is consistent in itself; the sync only passes values through
export type AnyCopy = ServerCopy<any>;

const copies: AnyCopy[] = [];
const followers = new Set<(copy: AnyCopy) => void>();

export const registeredCopies: readonly AnyCopy[] = copies;

export function registerServerCopy<T>(copy: ServerCopy<T>): void {
  copies.push(copy);
  for (const follower of followers) follower(copy);
}

/** Calls back for every copy, present and future, until the answered function is called. */
export function followCopies(follower: (copy: AnyCopy) => void): () => void {
  followers.add(follower);
  for (const copy of [...copies]) follower(copy);
  return () => void followers.delete(follower);
}
