import { exchange, type SendRequest } from "../server/http-exchange";
import { sha512Base64File, verifyTerminalManifest } from "./manifest-verify";
import type { DownloadedUpdate } from "./update-framework";

const MANIFEST_MAX_BYTES = 65_536;
const MANIFEST_TIMEOUT_MS = 20_000;

/**
 * Checks that a downloaded update has the version and the hash that the feed's signed manifest contains. If not, throws
 * an error with a code as its message.
 */
export async function confirmDownload(
  update: DownloadedUpdate,
  feed: string,
  platform: NodeJS.Platform,
  send?: SendRequest,
): Promise<void> {
  const manifest = verifyTerminalManifest(await fetchManifest(feed, platform, send));
  if (!manifest.ok) throw new Error(manifest.error);
  const { version, sha512 } = manifest.payload;
  if (version !== update.version) {
    throw new Error(`manifest_version_mismatch (manifest=${version}, update=${update.version})`);
  }
  if (typeof update.downloadedFile !== "string") throw new Error("downloaded_file_missing");
  if ((await sha512Base64File(update.downloadedFile)) !== sha512) throw new Error("sha512_mismatch");
}

/** Downloads the manifest for this operating system. If the feed has none, downloads the common manifest. */
async function fetchManifest(feed: string, platform: NodeJS.Platform, send?: SendRequest): Promise<Buffer> {
  const suffix = suffixOf(platform);
  const own = suffix && (await fetchFile(`${feed}terminal-manifest${suffix}.json`, send));
  const manifest = own || (await fetchFile(`${feed}terminal-manifest.json`, send));
  if (!manifest) throw new Error("manifest_http_404");
  return manifest;
}

/** Returns the part of a file name that stands for the operating system, as electron-updater names its own files. */
function suffixOf(platform: NodeJS.Platform): string {
  if (platform === "win32") return "";
  if (platform === "darwin") return "-mac";
  return process.arch === "x64" ? "-linux" : `-linux-${process.arch}`;
}

/** Downloads a file. Returns null if the feed doesn't have the file. */
async function fetchFile(url: string, send: SendRequest | undefined): Promise<Buffer | null> {
  const bounds = { timeoutMs: MANIFEST_TIMEOUT_MS, maxBytes: MANIFEST_MAX_BYTES };
  const answer = await exchange({ url, cache: "no-store", only200: true, ...bounds }, send);
  if (!answer.failure) {
    if (answer.status === 404) return null;
    if (answer.status !== 200) throw new Error(`manifest_http_${answer.status}`);
    return answer.body;
  }
  const codes = {
    create: `manifest_request_failed: ${answer.message}`,
    send: `manifest_request_failed: ${answer.message}`,
    timeout: "manifest_timeout",
    too_large: "manifest_too_large",
    response: `manifest_response_error: ${answer.message}`,
    network: `manifest_network_error: ${answer.message}`,
    redirect: "manifest_network_error: redirect",
  };
  throw new Error(codes[answer.failure]);
}
