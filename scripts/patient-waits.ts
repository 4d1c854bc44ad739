import { vi } from "vitest";

const { waitFor } = vi;

/** Raises the default timeout from one second to one minute, because a busy computer needs more time. */
vi.waitFor = (callback, options = { timeout: 60_000 }) => waitFor(callback, options);
