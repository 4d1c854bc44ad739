import { exchange, type SendRequest } from "../server/http-exchange";
import { sha512Base64File, verifyTerminalManifest } from "./manifest-verify";
import type { DownloadedUpdate } from "./update-framework";

const MANIFEST_MAX_BYTES = 65_536;
const MANIFEST_TIMEOUT_MS = 20_000;

/** Throws, with the failure's code as its message, unless the feed's signed manifest names exactly this file. */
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

/** Each system has an installer of its own, and so a manifest. Without one the common manifest decides. */
async function fetchManifest(feed: string, platform: NodeJS.Platform, send?: SendRequest): Promise<Buffer> {
  const suffix = suffixOf(platform);
  const own = suffix && (await fetchFile(`${feed}terminal-manifest${suffix}.json`, send));
  const manifest = own || (await fetchFile(`${feed}terminal-manifest.json`, send));
  if (!manifest) throw new Error("manifest_http_404");
  return manifest;
}

/** As the update framework names its own files on the feed. */
function suffixOf(platform: NodeJS.Platform): string {
  if (platform === "win32") return "";
  if (platform === "darwin") return "-mac";
  return process.arch === "x64" ? "-linux" : `-linux-${process.arch}`;
}

/** Null when the feed has no such file. */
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
