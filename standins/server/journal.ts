import { randomUUID } from "node:crypto";
import type { MtAccounts } from "../bridge/accounts";
import type { Deal } from "../bridge/ledger";
import type { Clock } from "../types";
import { type JournalPosition, keyFigures, positionsOf } from "./journal-positions";
import { DONE, isoTime, type Routes, refuse, text } from "./routes";
import type { User } from "./users";

interface Entry {
  id: string;
  kontoId: string;
  symbol: string;
  zeitMs: number;
  [field: string]: unknown;
}

/** The journal data that the server stores for one user. */
export interface Journal {
  /** The uploaded deals, by connection id and ticket. */
  readonly deals: Map<string, Map<number, Deal>>;
  readonly pictures: Entry[];
  readonly notes: Entry[];
  /** Replaces the positions that are calculated from the deals, so that a test can have a journal of many years. */
  positions?: readonly JournalPosition[];
}

const DAY = 86_400_000;

export function createJournals(clock: Clock, accounts: MtAccounts): { of(user: User): Journal; routes: Routes } {
  const journals = new Map<User, Journal>();
  const platforms = new Map<string, string>();

  function journalOf(user: User): Journal {
    const journal = journals.get(user) ?? { deals: new Map(), pictures: [], notes: [] };
    journals.set(user, journal);
    return journal;
  }
  const currencyOf = (id: string) => {
    const known = accounts.serverConnections({ local: true }).find(({ connectionId }) => connectionId === id);
    return text(known?.currency) || "USD";
  };
  /**
   * Returns the entries of the last `tage` days. If the request names an account, returns only the entries of this
   * account.
   */
  const wanted = <E extends { kontoId: string; zeitMs: number }>(entries: readonly E[], query: URLSearchParams) => {
    const since = clock.now() - Number(query.get("tage")) * DAY;
    const account = query.get("konto");
    return entries.filter(({ kontoId, zeitMs }) => zeitMs >= since && (!account || kontoId === account));
  };

  const routes: Routes = {
    "GET /api/personal-journal": ({ user }) => ({
      body: {
        kind: "accounts",
        accounts: [...journalOf(user).deals.keys()].map((id) => ({ id, name: platforms.get(id)?.toUpperCase() ?? id })),
      },
    }),
    "GET /api/personal-journal/analyse": ({ user, query }) => {
      const journal = journalOf(user);
      const since = clock.now() - Number(query.get("tage")) * DAY;
      const account = query.get("konten");
      const made = [...journal.deals].flatMap(([id, deals]) =>
        positionsOf([...deals.values()], { kontoId: id, quelle: platforms.get(id) ?? "mt5", waehrung: currencyOf(id) }),
      );
      const positionen = (journal.positions ?? made)
        .filter(({ geschlossenMs }) => geschlossenMs === null || geschlossenMs >= since)
        .filter(({ kontoId }) => account === "alle" || kontoId === account)
        .sort((a, b) => b.eroeffnetMs - a.eroeffnetMs);
      const closed = positionen.filter(({ geschlossenMs }) => geschlossenMs !== null);
      return {
        body: {
          positionen: positionen.map(asSent),
          abgeschlossen: String(closed.length),
          offen: String(positionen.length - closed.length),
          kennzahlen: keyFigures(closed),
          standIso: isoTime(clock.now()),
          tabelle: true,
        },
      };
    },
    "GET /api/personal-journal/screenshot": ({ user, query }) => {
      const { pictures } = journalOf(user);
      const id = query.get("id");
      if (id !== null) return { body: { bild: pictures.find((one) => one.id === id)?.png, contentType: "image/png" } };
      const bilder = wanted(pictures, query).map(({ id, kontoId, symbol, zeitMs, ereignis }) => {
        return { id, kontoId, symbol, zeitMs, ereignis };
      });
      return { body: { bilder } };
    },
    "POST /api/personal-journal/screenshot": ({ user, body }) => {
      if (!text(body.png) || !text(body.symbol)) return refuse(400, "invalid_body");
      const id = randomUUID();
      journalOf(user).pictures.push({ ...(body as unknown as Entry), id });
      return { body: { id } };
    },
    "GET /api/personal-journal/notiz": ({ user, query }) => ({
      body: { notizen: wanted(journalOf(user).notes, query) },
    }),
    "POST /api/personal-journal/notiz": ({ user, body }) => {
      const { notes } = journalOf(user);
      const { positionKey = null } = body;
      if (!text(body.symbol) || !Array.isArray(body.tags)) return refuse(400, "invalid_body");
      const last = positionKey === null ? -1 : notes.findIndex((note) => note.positionKey === positionKey);
      const note = { ...(body as unknown as Entry), positionKey, id: notes[last]?.id ?? randomUUID() };
      if (last < 0) notes.push(note);
      else notes[last] = note;
      return { body: { ok: true, id: note.id } };
    },
    "DELETE /api/personal-journal/notiz": ({ user, query }) => {
      const { notes } = journalOf(user);
      const at = notes.findIndex(({ id }) => id === query.get("id"));
      if (at < 0) return refuse(404, "not_found");
      notes.splice(at, 1);
      return DONE;
    },
    "POST /api/personal-journal/mt-deals": ({ user, body }) => {
      const { deals } = journalOf(user);
      const id = text(body.connectionId);
      if (!id || !Array.isArray(body.deals)) return refuse(400, "invalid_body");
      const known = deals.get(id) ?? new Map<number, Deal>();
      const before = known.size;
      for (const deal of body.deals as Deal[]) known.set(deal.ticket, deal);
      deals.set(id, known);
      platforms.set(id, text(body.plattform));
      return { body: { abgelegt: known.size - before } };
    },
  };
  return { of: journalOf, routes };
}

/**
 * Returns a position as the server may send it: the account's id has a further part, the amount and the closing time are
 * strings, and an open position has no closing time.
 */
const asSent = ({ kontoId, ergebnis, geschlossenMs, ...position }: JournalPosition) => ({
  ...position,
  kontoId: `${kontoId}|${position.instrument}`,
  ergebnis: ergebnis && { ...ergebnis, betrag: String(ergebnis.betrag) },
  ...(geschlossenMs === null ? {} : { geschlossenMs: String(geschlossenMs) }),
});
