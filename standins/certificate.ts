import { createHash, X509Certificate } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { generate } from "selfsigned";

export interface WorldCertificate {
  cert: string;
  key: string;
  /** The SHA-256 hash of the public key in base64, for Chromium's `--ignore-certificate-errors-spki-list`. */
  spkiHash: string;
  /** The path of the certificate as a PEM file, for clients that read a list of trusted authorities from a file. */
  file: string;
}

/**
 * Returns the certificate in the folder. Creates a new one if it is missing, expires soon or lacks one of the hosts.
 */
export async function worldCertificate(folder: string, hosts: readonly string[]): Promise<WorldCertificate> {
  const file = join(folder, "world-cert.pem");
  const keyFile = join(folder, "world-key.pem");
  if (!existsSync(file) || !existsSync(keyFile) || !covers(readFileSync(file, "utf8"), hosts)) {
    const made = await generate([{ name: "commonName", value: "Local world" }], {
      keyType: "ec",
      algorithm: "sha256",
      notBeforeDate: new Date(Date.now() - 86_400_000),
      notAfterDate: new Date(Date.now() + 365 * 86_400_000),
      extensions: [
        { name: "basicConstraints", cA: true },
        { name: "subjectAltName", altNames: [...hosts, "localhost"].map((value) => ({ type: 2, value })) },
      ],
    });
    mkdirSync(folder, { recursive: true });
    writeFileSync(keyFile, made.private, { mode: 0o600 });
    writeFileSync(file, made.cert);
  }
  const cert = readFileSync(file, "utf8");
  const publicKey = new X509Certificate(cert).publicKey.export({ type: "spki", format: "der" });
  return {
    cert,
    key: readFileSync(keyFile, "utf8"),
    spkiHash: createHash("sha256").update(publicKey).digest("base64"),
    file,
  };
}

function covers(pem: string, hosts: readonly string[]): boolean {
  const certificate = new X509Certificate(pem);
  const fresh = Date.parse(certificate.validTo) > Date.now() + 30 * 86_400_000;
  return fresh && hosts.every((host) => certificate.checkHost(host) !== undefined);
}
