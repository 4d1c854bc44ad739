import { DONE, type Routes, refuse, text } from "./routes";
import type { Users } from "./users";

/** The routes for the data that each user stores on the server: workspaces and alerts. */
export function userRoutes(users: Users): Routes {
  return {
    "GET /api/workspaces": ({ user }) => ({
      body: { workspaces: user.workspaces.map(({ name, config }) => ({ name, config })) },
    }),
    "POST /api/workspaces": ({ user, body }) => {
      const name = text(body.name);
      if (!name || body.config === undefined) return refuse(400, "invalid_body");
      const saved = { name, config: body.config, isDefault: body.isDefault === true };
      const index = user.workspaces.findIndex((workspace) => workspace.name === name);
      if (index < 0) user.workspaces.push(saved);
      else user.workspaces[index] = saved;
      users.save();
      return DONE;
    },
    "DELETE /api/workspaces": ({ user, query }) => {
      user.workspaces = user.workspaces.filter(({ name }) => name !== query.get("name"));
      users.save();
      return DONE;
    },
    "GET /api/alerts": ({ user }) => ({ body: { exists: user.alerts !== null, alerts: user.alerts ?? [] } }),
    "PUT /api/alerts": ({ user, body }) => {
      if (!Array.isArray(body.alerts)) return refuse(400, "invalid_body");
      user.alerts = body.alerts;
      users.save();
      return DONE;
    },
  };
}
