import { createHash, randomBytes, randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export interface ExchangeLink {
  exchange: string;
  label: string | null;
  readOnly: boolean;
}

/** All data that the server stores for one user. */
export interface User {
  id: string;
  email: string;
  name: string;
  workspaces: { name: string; config: unknown; isDefault: boolean }[];
  /** Null until the user has saved alerts for the first time. */
  alerts: unknown[] | null;
  exchanges: ExchangeLink[];
  /** The hashes of the newest bridge keys. Only these keys are accepted. */
  bridgeKeys: string[];
}

export interface Users {
  /** The user who owns the MetaTrader accounts. */
  readonly demo: User;
  readonly all: readonly User[];
  signIn(email: string, password: string): User | undefined;
  /** Starts a session and returns its token. */
  openSession(user: User): string;
  bySession(token: string | undefined): User | undefined;
  endSession(token: string | undefined): void;
  issueBridgeKey(user: User): string;
  acceptsBridgeKey(key: string): boolean;
  save(): void;
  /** All secrets that the server has created or received, so that tests can check that no log or file contains them. */
  readonly secrets: string[];
}

export const DEMO_EMAIL = "demo@kestrova.test";
export const DEMO_PASSWORD = "demo";
const KEPT_BRIDGE_KEYS = 3;

interface Stored {
  users: User[];
  /** The user id for the hash of each session token. */
  sessions: Record<string, string>;
}

/**
 * Loads the users and sessions from a file in `folder`, and stores them there. Without a folder, they are only in
 * memory. Only the hashes of secrets are stored.
 */
export function createUsers(folder: string | undefined, exchanges = ["bitget"]): Users {
  const file = folder && join(folder, "users.json");
  const stored: Stored = file && existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : firstUsers(exchanges);
  const [demo] = stored.users as [User, ...User[]];
  const secrets: string[] = [];

  const save = () => {
    if (!folder || !file) return;
    mkdirSync(folder, { recursive: true });
    writeFileSync(`${file}.tmp`, JSON.stringify(stored));
    renameSync(`${file}.tmp`, file);
  };
  const make = (bytes: number) => {
    const secret = randomBytes(bytes).toString("hex");
    secrets.push(secret);
    return secret;
  };

  return {
    demo,
    all: stored.users,
    secrets,
    save,
    signIn: (email, password) =>
      password === DEMO_PASSWORD ? stored.users.find((user) => user.email === email.trim().toLowerCase()) : undefined,
    openSession(user) {
      const token = make(32);
      stored.sessions[hash(token)] = user.id;
      save();
      return token;
    },
    bySession(token) {
      const id = token && stored.sessions[hash(token)];
      return stored.users.find((user) => user.id === id);
    },
    endSession(token) {
      if (!token) return;
      delete stored.sessions[hash(token)];
      save();
    },
    issueBridgeKey(user) {
      const key = `kbr_${make(24)}`;
      user.bridgeKeys = [hash(key), ...user.bridgeKeys].slice(0, KEPT_BRIDGE_KEYS);
      save();
      return key;
    },
    acceptsBridgeKey: (key) => stored.users.some((user) => user.bridgeKeys.includes(hash(key))),
  };
}

function firstUsers(exchanges: string[]): Stored {
  const user = (email: string, name: string, exchanges: ExchangeLink[]): User => ({
    id: randomUUID(),
    email,
    name,
    workspaces: [],
    alerts: null,
    exchanges,
    bridgeKeys: [],
  });
  return {
    users: [
      user(
        DEMO_EMAIL,
        "Demo",
        exchanges.map((exchange) => ({ exchange, label: "Hauptkonto", readOnly: false })),
      ),
      user("anna@kestrova.test", "Anna", []),
    ],
    sessions: {},
  };
}

const hash = (secret: string) => createHash("sha256").update(secret).digest("hex");
