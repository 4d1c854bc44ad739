import { StringDecoder } from "node:string_decoder";
import { type ClientRequest, type IncomingMessage, net } from "electron";
import type { PushChannel } from "../../page-api/channels";
import { ALLOWED_API_HOSTS, APP_URL } from "../config";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import type { SendRequest } from "./http-exchange";
import { cutRecords } from "./sse-records";

const WARTE_START_MS = 1_000;
const WARTE_MAX_MS = 30_000;
const WARTE_FAKTOR = 1.8;
const WARTE_ABGELEHNT_MS = 10_000;
const WACHE_MS = 10_000;
/** The server sends a comment every 20 s. */
const STILLE_MAX_MS = 60_000;
const BOERSE_RE = /^[a-z0-9-]{2,24}$/;

type Push = (channel: PushChannel, payload: unknown) => void;

/** One positions stream per exchange, so that two panels never cut each other's off. */
export class PositionsStroeme {
  private readonly stroeme = new Map<string, PositionsStrom>();

  constructor(
    private readonly broadcast: Push,
    private readonly send: SendRequest = net.request,
  ) {}

  starte(boerse?: string | null): void {
    const name = normalised(boerse);
    if (!name) return;
    let strom = this.stroeme.get(name);
    if (!strom) {
      strom = new PositionsStrom(name, this.broadcast, this.send);
      this.stroeme.set(name, strom);
    }
    strom.starte();
  }

  /** Without a name: all of them. */
  stoppe(boerse?: string | null): void {
    const names = typeof boerse === "string" ? [boerse.trim().toLowerCase()] : [...this.stroeme.keys()];
    for (const name of names) {
      this.stroeme.get(name)?.stoppe();
      this.stroeme.delete(name);
    }
  }

  anzahl(): number {
    return this.stroeme.size;
  }
}

/** Holds the server's event stream of one exchange open and hands its records on unread. */
class PositionsStrom {
  private gestoppt = true;
  private warte = WARTE_START_MS;
  /** Whatever still arrives for an older one is ignored. */
  private anfrage: ClientRequest | null = null;
  private wiederholer: NodeJS.Timeout | null = null;
  private stilleWache: NodeJS.Timeout | null = null;
  private letzteMeldungMs = 0;

  constructor(
    private readonly boerse: string,
    private readonly broadcast: Push,
    private readonly send: SendRequest,
  ) {}

  starte(): void {
    if (!this.gestoppt) return;
    this.gestoppt = false;
    this.warte = WARTE_START_MS;
    this.verbinde();
  }

  stoppe(): void {
    this.gestoppt = true;
    if (this.wiederholer) clearTimeout(this.wiederholer);
    this.wiederholer = null;
    this.endeWache();
    this.anfrage?.abort();
    this.anfrage = null;
  }

  private verbinde(): void {
    if (this.gestoppt) return;
    const url = new URL(`${APP_URL}/api/crypto/trade/positions/stream?exchange=${encodeURIComponent(this.boerse)}`);
    if (url.protocol !== "https:" || !ALLOWED_API_HOSTS.includes(url.hostname)) {
      warn("strom", "Ziel nicht erlaubt");
      return;
    }
    try {
      const headers = { Accept: "text/event-stream" };
      const anfrage = this.send({ url: url.href, headers, useSessionCookies: true, cache: "no-store" });
      this.anfrage = anfrage;
      let beantwortet = false;
      anfrage.on("response", (antwort) => {
        beantwortet = true;
        // An error that nobody hears would end the host.
        antwort.on("error", () => {});
        if (this.anfrage !== anfrage) anfrage.abort();
        else if (antwort.statusCode === 200) this.lies(anfrage, antwort);
        else this.abgelehnt(anfrage, antwort.statusCode);
      });
      anfrage.on("error", (fehler) => {
        // Once there is an answer, its end reports and reconnects.
        if (this.anfrage !== anfrage || beantwortet) return;
        warn("strom", `Fehler: ${messageOf(fehler)}`);
        this.spaeter();
      });
      this.bewache(anfrage);
      anfrage.end();
    } catch (fehler) {
      warn("strom", "Start fehlgeschlagen", messageOf(fehler));
      this.spaeter();
    }
  }

  private abgelehnt(anfrage: ClientRequest, status: number): void {
    warn("strom", `Antwort ${status}`);
    this.warte = Math.max(this.warte, WARTE_ABGELEHNT_MS);
    this.anfrage = null;
    this.getrennt(`http_${status}`);
    anfrage.abort();
    this.spaeter();
  }

  private lies(anfrage: ClientRequest, antwort: IncomingMessage): void {
    this.warte = WARTE_START_MS;
    this.letzteMeldungMs = Date.now();
    let offen = "";
    const decoder = new StringDecoder("utf8");

    const ende = () => this.beendet(anfrage);
    antwort.on("data", (stueck) => {
      if (this.anfrage !== anfrage) return;
      this.letzteMeldungMs = Date.now();
      const { records, rest } = cutRecords(offen + decoder.write(stueck));
      offen = rest;
      for (const record of records) this.melde(record);
    });
    antwort.on("end", ende);
    antwort.on("error", ende);
    antwort.on("aborted", ende);
  }

  /** From the request on: a server may also take it and never answer. */
  private bewache(anfrage: ClientRequest): void {
    this.endeWache();
    this.letzteMeldungMs = Date.now();
    this.stilleWache = setInterval(() => {
      if (Date.now() - this.letzteMeldungMs <= STILLE_MAX_MS) return;
      warn("strom", "zu lange still - baue neu auf");
      this.beendet(anfrage);
      anfrage.abort();
    }, WACHE_MS);
  }

  /** An end, an error, an abort and a long silence may all come for one request. */
  private beendet(anfrage: ClientRequest): void {
    if (this.anfrage !== anfrage) return;
    this.anfrage = null;
    this.getrennt("verbindung_beendet");
    this.spaeter();
  }

  private spaeter(): void {
    this.endeWache();
    if (this.gestoppt || this.wiederholer) return;
    this.wiederholer = setTimeout(() => {
      this.wiederholer = null;
      this.verbinde();
    }, this.warte);
    this.warte = Math.min(WARTE_MAX_MS, Math.round(this.warte * WARTE_FAKTOR));
  }

  private getrennt(grund: string): void {
    this.melde({ art: "getrennt", grund, endgueltig: false, zeitMs: Date.now() });
  }

  private melde(ereignis: unknown): void {
    if (this.gestoppt) return;
    try {
      this.broadcast("terminal:crypto:strom", { ...(ereignis as object), boerse: this.boerse });
    } catch {
      // Without a window the stream goes on.
    }
  }

  private endeWache(): void {
    if (this.stilleWache) clearInterval(this.stilleWache);
    this.stilleWache = null;
  }
}

function normalised(boerse: unknown): string | null {
  const name = (typeof boerse === "string" && boerse.trim().toLowerCase()) || "bitget";
  return BOERSE_RE.test(name) ? name : null;
}
