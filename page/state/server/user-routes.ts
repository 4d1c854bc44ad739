import { apiClient } from "./api-client";

export interface RemoteWorkspace {
  name: string;
  config: unknown;
  isDefault?: boolean;
}

/** The workspaces that the server stores for the user. Names that begin with "__" are reserved for synced data. */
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
