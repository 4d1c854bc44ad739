import { isRecord } from "../../../src/page-api/is-record";
import type { LocalSelfTestReport } from "../../../src/page-api/types";
import { textOrNull } from "../../state/numbers";
import type { Lookup } from "../../texts";

const STATUSES = ["ok", "warn", "fail", "uebersprungen"] as const;
export type CheckStatus = (typeof STATUSES)[number];

export interface ServerSelfTestReport {
  gesamt: string;
  pruefungen: { id: string; name: string; status: CheckStatus; detail: string; hinweis?: string }[];
}

export interface CheckRow {
  id: string;
  name: string;
  status: CheckStatus;
  detail: string;
  hint: string;
}

export interface Check {
  gesamt: string;
  rows: CheckRow[];
}

export const checkFromServer = ({ gesamt, pruefungen }: ServerSelfTestReport): Check => ({
  gesamt,
  rows: pruefungen.filter(isRecord).map(({ id, name, status, detail, hinweis }, index) => ({
    id: textOrNull(id) ?? String(index),
    name: textOrNull(name) ?? "?",
    status: STATUSES.find((known) => known === status) ?? "uebersprungen",
    detail: textOrNull(detail) ?? "",
    hint: textOrNull(hinweis) ?? "",
  })),
});

/**
 * Returns true if the hint on how to solve the problem would be wrong: the check was skipped, the bridge is only slow,
 * or the server did answer.
 */
const needsNone = (status: CheckStatus, detail: string) =>
  status === "uebersprungen" || /^(no_answer|state=starting|http=)/.test(detail);

export const checkFromHost = ({ gesamt, pruefungen }: LocalSelfTestReport, t: Lookup): Check => ({
  gesamt,
  rows: pruefungen.map(({ id, nameKey, nameSuffix = "", status, detail, hinweisKey }, index) => ({
    id: id ?? `${nameKey}-${index}`,
    name: t(`selftest.${nameKey}`) + nameSuffix,
    status,
    detail,
    hint: hinweisKey && !needsNone(status, detail) ? t(`selftest.${hinweisKey}`) : "",
  })),
});

/** Returns the report as plain text for the support. Its codes are the same in every language. */
export function selfTestReportText(
  t: Lookup,
  now: Date,
  server: Check | null,
  serverError: string | null,
  local: Check | null,
): string {
  const lines = [`Kestrova Terminal — ${t("selftest.title")} — ${now.toISOString()}`];
  if (server) lines.push(...section(t("selftest.server"), server));
  else if (serverError) lines.push(`[${t("selftest.server")}] ${serverError}`);
  if (local) lines.push(...section(t("selftest.local"), local));
  return lines.join("\n");
}

const section = (title: string, { gesamt, rows }: Check) => [
  `[${title}] ${gesamt}`,
  ...rows.map(
    ({ status, name, detail, hint }) => `  ${status.padEnd(12)} ${name} · ${detail}${hint ? ` | ${hint}` : ""}`,
  ),
];
