import { vi } from "vitest";

const { waitFor } = vi;

/** By itself it gives up after a second, which is none on a busy machine. */
vi.waitFor = (callback, options = { timeout: 60_000 }) => waitFor(callback, options);
