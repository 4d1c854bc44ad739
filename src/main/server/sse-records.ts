/** The size limit for an unfinished record, so that a faulty stream can't fill the memory. */
const MAX_OPEN_CHARACTERS = 1_000_000;

/**
 * Returns the complete records of a server-sent event stream, and the unfinished rest. Skips records that aren't JSON,
 * such as heartbeats.
 */
export function cutRecords(text: string): { records: unknown[]; rest: string } {
  const parts = text.split("\n\n");
  const rest = parts.pop() ?? "";
  return { records: parts.flatMap(parseRecord), rest: rest.length > MAX_OPEN_CHARACTERS ? "" : rest };
}

function parseRecord(record: string): unknown[] {
  const lines = record.split("\n").filter((line) => line.startsWith("data:"));
  if (lines.length === 0) return [];
  try {
    return [JSON.parse(lines.map((line) => line.slice("data:".length).trim()).join("\n"))];
  } catch {
    return [];
  }
}
