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
  private readonly _stroeme = new Map<string, PositionsStrom>();

  constructor(
    private readonly _broadcast: Push,
    private readonly _send: SendRequest = net.request,
  ) {}

  starte(boerse?: string | null): void {
    const name = normalised(boerse);
    if (!name) return;
    let strom = this._stroeme.get(name);
    if (!strom) {
      strom = new PositionsStrom(name, this._broadcast, this._send);
      this._stroeme.set(name, strom);
    }
    strom.starte();
  }

  /** Without a name: all of them. */
  stoppe(boerse?: string | null): void {
    const names = typeof boerse === "string" ? [boerse.trim().toLowerCase()] : [...this._stroeme.keys()];
    for (const name of names) {
      this._stroeme.get(name)?.stoppe();
      this._stroeme.delete(name);
    }
  }

  anzahl(): number {
    return this._stroeme.size;
  }
}

/** Holds the server's event stream of one exchange open and hands its records on unread. */
class PositionsStrom {
  private _gestoppt = true;
  private _warte = WARTE_START_MS;
  /** Whatever still arrives for an older one is ignored. */
  private _anfrage: ClientRequest | null = null;
  private _wiederholer: NodeJS.Timeout | null = null;
  private _stilleWache: NodeJS.Timeout | null = null;
  private _letzteMeldungMs = 0;

  constructor(
    private readonly _boerse: string,
    private readonly _broadcast: Push,
    private readonly _send: SendRequest,
  ) {}

  starte(): void {
    if (!this._gestoppt) return;
    this._gestoppt = false;
    this._warte = WARTE_START_MS;
    this._verbinde();
  }

  stoppe(): void {
    this._gestoppt = true;
    if (this._wiederholer) clearTimeout(this._wiederholer);
    this._wiederholer = null;
    this._endeWache();
    this._anfrage?.abort();
    this._anfrage = null;
  }

  private _verbinde(): void {
    if (this._gestoppt) return;
    const url = new URL(`${APP_URL}/api/crypto/trade/positions/stream?exchange=${encodeURIComponent(this._boerse)}`);
    if (url.protocol !== "https:" || !ALLOWED_API_HOSTS.includes(url.hostname)) {
      warn("strom", "Ziel nicht erlaubt");
      return;
    }
    try {
      const headers = { Accept: "text/event-stream" };
      const anfrage = this._send({ url: url.href, headers, useSessionCookies: true, cache: "no-store" });
      this._anfrage = anfrage;
      let beantwortet = false;
      anfrage.on("response", (antwort) => {
        beantwortet = true;
        // An error that nobody hears would end the host.
        antwort.on("error", () => {});
        if (this._anfrage !== anfrage) anfrage.abort();
        else if (antwort.statusCode === 200) this._lies(anfrage, antwort);
        else this._abgelehnt(anfrage, antwort.statusCode);
      });
      anfrage.on("error", (fehler) => {
        // Once there is an answer, its end reports and reconnects.
        if (this._anfrage !== anfrage || beantwortet) return;
        warn("strom", `Fehler: ${messageOf(fehler)}`);
        this._spaeter();
      });
      this._bewache(anfrage);
      anfrage.end();
    } catch (fehler) {
      warn("strom", "Start fehlgeschlagen", messageOf(fehler));
      this._spaeter();
    }
  }

  private _abgelehnt(anfrage: ClientRequest, status: number): void {
    warn("strom", `Antwort ${status}`);
    this._warte = Math.max(this._warte, WARTE_ABGELEHNT_MS);
    this._anfrage = null;
    this._getrennt(`http_${status}`);
    anfrage.abort();
    this._spaeter();
  }

  private _lies(anfrage: ClientRequest, antwort: IncomingMessage): void {
    this._warte = WARTE_START_MS;
    this._letzteMeldungMs = Date.now();
    let offen = "";
    const decoder = new StringDecoder("utf8");

    const ende = () => this._beendet(anfrage);
    antwort.on("data", (stueck) => {
      if (this._anfrage !== anfrage) return;
      this._letzteMeldungMs = Date.now();
      const { records, rest } = cutRecords(offen + decoder.write(stueck));
      offen = rest;
      for (const record of records) this._melde(record);
    });
    antwort.on("end", ende);
    antwort.on("error", ende);
    antwort.on("aborted", ende);
  }

  /** From the request on: a server may also take it and never answer. */
  private _bewache(anfrage: ClientRequest): void {
    this._endeWache();
    this._letzteMeldungMs = Date.now();
    this._stilleWache = setInterval(() => {
      if (Date.now() - this._letzteMeldungMs <= STILLE_MAX_MS) return;
      warn("strom", "zu lange still - baue neu auf");
      this._beendet(anfrage);
      anfrage.abort();
    }, WACHE_MS);
  }

  /** An end, an error, an abort and a long silence may all come for one request. */
  private _beendet(anfrage: ClientRequest): void {
    if (this._anfrage !== anfrage) return;
    this._anfrage = null;
    this._getrennt("verbindung_beendet");
    this._spaeter();
  }

  private _spaeter(): void {
    this._endeWache();
    if (this._gestoppt || this._wiederholer) return;
    this._wiederholer = setTimeout(() => {
      this._wiederholer = null;
      this._verbinde();
    }, this._warte);
    this._warte = Math.min(WARTE_MAX_MS, Math.round(this._warte * WARTE_FAKTOR));
  }

  private _getrennt(grund: string): void {
    this._melde({ art: "getrennt", grund, endgueltig: false, zeitMs: Date.now() });
  }

  private _melde(ereignis: unknown): void {
    if (this._gestoppt) return;
    try {
      this._broadcast("terminal:crypto:strom", { ...(ereignis as object), boerse: this._boerse });
    } catch {
      // Without a window the stream goes on.
    }
  }

  private _endeWache(): void {
    if (this._stilleWache) clearInterval(this._stilleWache);
    this._stilleWache = null;
  }
}

function normalised(boerse: unknown): string | null {
  const name = (typeof boerse === "string" && boerse.trim().toLowerCase()) || "bitget";
  return BOERSE_RE.test(name) ? name : null;
}
