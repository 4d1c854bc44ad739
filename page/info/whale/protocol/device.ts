import { isRecord } from "../../../../src/page-api/is-record";
import type { TerminalApi } from "../../../../src/page-api/terminal";
import type { WhaleIdentity, WhaleKeyStatus, WhaleNewKey } from "../../../../src/page-api/types";
import { base64ToBytes, bytesToBase64 } from "./bytes";

const SIGNATURE_BYTES = 64;

/**
 * Gives access to this computer's key. The main process stores the private key, so the page gets only the public key
 * and signatures.
 */
export const device = {
  status: (): Promise<WhaleKeyStatus> => fromHost((whale) => whale.status()),
  makeKey: (replaces: boolean): Promise<WhaleNewKey> => fromHost((whale) => whale.keyErzeugen(replaces)),
  keepUser: (userId: string, role: string): Promise<WhaleIdentity> =>
    fromHost((whale) => whale.bootstrapAbschliessen(userId, role)),
  async sign(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
    const answer: unknown = await fromHost((whale) => whale.sign(bytesToBase64(bytes)));
    const signature = typeof answer === "string" ? base64ToBytes(answer) : null;
    if (signature?.length !== SIGNATURE_BYTES) throw new Error("Signierer lieferte keine 64-Byte-Signatur");
    return signature;
  },
};

/** Calls the main process. Throws if the main process returns an error. */
export async function fromHost<T>(ask: (whale: TerminalApi["whale"]) => Promise<T>): Promise<T> {
  const whale = window.terminal?.whale;
  if (!whale) throw new Error("page API missing");
  const answer: unknown = await ask(whale);
  if (isRecord(answer) && "error" in answer) throw new Error(String(answer.error));
  return answer as T;
}
