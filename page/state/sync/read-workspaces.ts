import { isRecord } from "../../../src/page-api/is-record";
import { workspacesApi } from "../server/user-routes";

/** By name. An answer without a list is a failure: taken for an empty one, it would have the server's copies replaced. */
export async function readWorkspaces(): Promise<ReadonlyMap<string, unknown>> {
  const answer: unknown = await workspacesApi.list();
  if (!isRecord(answer) || !Array.isArray(answer.workspaces)) throw new Error("no workspace list");
  return new Map(
    answer.workspaces
      .filter((entry) => isRecord(entry) && entry.config != null)
      .map(({ name, config }) => [name, config]),
  );
}
