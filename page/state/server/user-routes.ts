import { apiClient } from "./api-client";

export interface RemoteWorkspace {
  name: string;
  config: unknown;
  isDefault?: boolean;
}

/** The user's workspaces on the server; names that begin with "__" are the program's own. */
export const workspacesApi = {
  list: () => apiClient.get<{ workspaces: RemoteWorkspace[] }>("/api/workspaces"),
  save: (name: string, config: unknown, isDefault = false) =>
    apiClient.post("/api/workspaces", { name, config, isDefault }),
  delete: (name: string) => apiClient.del(`/api/workspaces?name=${encodeURIComponent(name)}`),
};

export const alertsApi = {
  get: () => apiClient.get<{ exists: boolean; alerts: unknown[] }>("/api/alerts"),
  put: (alerts: readonly unknown[]) => apiClient.put("/api/alerts", { alerts }),
};
