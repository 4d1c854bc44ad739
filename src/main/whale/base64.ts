const CANONICAL = /^(?:[A-Za-z0-9+/]{4})*(?:[A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$/;

/** The bytes of a canonical base64 text; null for anything else, also for a text that only decodes by leniency. */
export function decodeBase64(value: unknown, maxBytes = Number.POSITIVE_INFINITY): Buffer<ArrayBuffer> | null {
  // Measured first, so that an endless text costs neither the pattern nor the decoder.
  if (typeof value !== "string" || value.length > Math.ceil(maxBytes / 3) * 4 || !CANONICAL.test(value)) return null;
  const bytes = Buffer.from(value, "base64");
  return bytes.length <= maxBytes && bytes.toString("base64") === value ? bytes : null;
}
