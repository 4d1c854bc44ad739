const CANONICAL = /^(?:[A-Za-z0-9+/]{4})*(?:[A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$/;

/** Decodes a base64 string. Returns null if the string isn't valid, even if a tolerant decoder could read it. */
export function decodeBase64(value: unknown, maxBytes = Number.POSITIVE_INFINITY): Buffer<ArrayBuffer> | null {
  // Check the length first, so that a huge string takes no time.
  if (typeof value !== "string" || value.length > Math.ceil(maxBytes / 3) * 4 || !CANONICAL.test(value)) return null;
  const bytes = Buffer.from(value, "base64");
  return bytes.length <= maxBytes && bytes.toString("base64") === value ? bytes : null;
}
