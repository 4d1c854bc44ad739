import { isRecord } from "../../../src/page-api/is-record";
import { workspacesApi } from "../server/user-routes";

/**
 * Returns the workspaces by name. Throws if the answer contains no list: if it counted as an empty list, the sync would
 * overwrite the server's copies.
 */
export async function readWorkspaces(): Promise<ReadonlyMap<string, unknown>> {
  const answer: unknown = await workspacesApi.list();
  if (!isRecord(answer) || !Array.isArray(answer.workspaces)) throw new Error("no workspace list");
  return new Map(
    answer.workspaces
      .filter((entry) => isRecord(entry) && entry.config != null)
      .map(({ name, config }) => [name, config]),
  );
}
