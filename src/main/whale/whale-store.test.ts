import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { SecureStorage } from "../secure-storage";
import { verifiziere } from "./whale-keys";
import { bootstrapAbschliessen, keyErzeugen, signiere, status } from "./whale-store";

let folder: string;
const encryption: SecureStorage = {
  isEncryptionAvailable: () => true,
  encryptString: (text) => Buffer.from(`sealed:${Buffer.from(text).toString("hex")}`),
  decryptString: (blob) => {
    const [, sealed] = blob.toString().split("sealed:");
    if (sealed === undefined) throw new Error("foreign blob");
    return Buffer.from(sealed, "hex").toString();
  },
};
const file = (name: string) => join(folder, name);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "whale-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test("a device key is created once, can sign, and keeps its ids after the registration", async () => {
  const made = await keyErzeugen(encryption, folder);
  expect(made.keyId).toMatch(/^key-[0-9a-f]{16}$/);
  expect(made.geraetId).toMatch(/^terminal-[0-9a-f]{16}$/);
  // On Windows, the access rights of the folder protect the file, not the file's own mode.
  if (process.platform !== "win32") expect(statSync(file("whale-key.bin")).mode & 0o777).toBe(0o600);

  const bytes = Buffer.from("challenge");
  const signature = Buffer.from(signiere(encryption, folder, bytes.toString("base64")), "base64");
  expect(verifiziere(Buffer.from(made.publicKeyB64, "base64"), bytes, signature)).toBe(true);

  const identity = await bootstrapAbschliessen(folder, "u1", "user");
  expect(identity).toEqual({ userId: "u1", geraetId: made.geraetId, keyId: made.keyId, rolle: "user" });
  expect(status(encryption, folder)).toEqual({
    verschluesselungVerfuegbar: true,
    schluesselVorhanden: true,
    publicKeyB64: made.publicKeyB64,
    identitaet: identity,
  });

  const before = readFileSync(file("whale-key.bin"));
  await expect(keyErzeugen(encryption, folder)).rejects.toThrow("Geraeteschluessel existiert bereits");
  expect(readFileSync(file("whale-key.bin"))).toEqual(before);
});

test.each([
  { isEncryptionAvailable: () => false },
  // With this backend, Electron encrypts with a password that everybody can read in its code.
  { getSelectedStorageBackend: () => "basic_text" as const },
])("without the system's encryption, no key is created or used: %o", async (lack) => {
  const noEncryption = { ...encryption, ...lack };
  await expect(keyErzeugen(noEncryption, folder)).rejects.toThrow("kein Schluessel angelegt (fail-closed)");
  expect(() => signiere(noEncryption, folder, "YQ==")).toThrow("(fail-closed)");
  expect(status(noEncryption, folder)).toMatchObject({ verschluesselungVerfuegbar: false, schluesselVorhanden: false });
});

test("an unreadable key is replaced if the user asks for this, but a working key never", async () => {
  writeFileSync(file("whale-key.bin"), "of another computer");
  expect(status(encryption, folder).schluesselVorhanden).toBe(false);
  await expect(keyErzeugen(encryption, folder)).rejects.toThrow("existiert bereits");
  const { publicKeyB64 } = await keyErzeugen(encryption, folder, true);
  const old = readdirSync(folder).find((name) => /^whale-key-\d+\.bin$/.test(name));
  expect(readFileSync(file(old ?? ""), "utf8")).toBe("of another computer");
  await expect(keyErzeugen(encryption, folder, true)).rejects.toThrow("existiert bereits");
  expect(status(encryption, folder).publicKeyB64).toBe(publicKeyB64);
});

// The device /dev/full behaves like a full disk.
test.skipIf(!existsSync("/dev/full")).each(["whale-key.bin", "whale-identitaet.json"])(
  "a full disk while %s is written leaves nothing that blocks the next attempt",
  async (name) => {
    symlinkSync("/dev/full", file(`${name}.tmp`));
    await expect(keyErzeugen(encryption, folder)).rejects.toThrow("ENOSPC");
    rmSync(file(`${name}.tmp`), { force: true });
    expect(readdirSync(folder)).toEqual([]);
    expect((await keyErzeugen(encryption, folder)).keyId).toMatch(/^key-/);
  },
);

test.each([
  { userId: null, geraetId: "g", keyId: "k", rolle: null, more: 1 },
  { userId: "x".repeat(129), geraetId: "g", keyId: "k", rolle: null },
  { userId: null, geraetId: null, keyId: "k", rolle: null },
  ["g"],
])("an identity file with invalid contents is ignored: %o", (record) => {
  writeFileSync(file("whale-identitaet.json"), JSON.stringify(record));
  expect(status(encryption, folder).identitaet).toBeNull();
});

test.each(["", "YQ", "YR==", "YQ==\n", "_-==", Buffer.alloc(65_537).toString("base64"), 5])(
  "invalid input isn't signed: %j",
  async (input) => {
    await keyErzeugen(encryption, folder);
    expect(() => signiere(encryption, folder, input)).toThrow("ungueltige Signier-Eingabe");
    expect(signiere(encryption, folder, Buffer.alloc(65_536).toString("base64"))).toHaveLength(88);
  },
);
