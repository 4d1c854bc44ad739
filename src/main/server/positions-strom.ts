import type { Broadcast } from "../broadcast";
import { openStream } from "./event-stream";
import type { SendRequest } from "./http-exchange";

const WARTE_START_MS = 1_000;
const WARTE_MAX_MS = 30_000;
const WARTE_FAKTOR = 1.8;
const WARTE_ABGELEHNT_MS = 10_000;
const BOERSE_RE = /^[a-z0-9-]{2,24}$/;

/** The streams of positions, one per exchange. If two panels need the same exchange, they share its stream. */
export class PositionsStroeme {
  private readonly _stroeme = new Map<string, PositionsStrom>();

  constructor(
    private readonly _broadcast: Broadcast,
    private readonly _send?: SendRequest,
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

  /** Ends the stream of the exchange `boerse`. Without `boerse`, ends all streams. */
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

/** Keeps the server's stream of one exchange open, and forwards each record to the page without checking it. */
class PositionsStrom {
  private _gestoppt = true;
  private _warte = WARTE_START_MS;
  private _beende: (() => void) | null = null;
  private _wiederholer: NodeJS.Timeout | null = null;

  constructor(
    private readonly _boerse: string,
    private readonly _broadcast: Broadcast,
    private readonly _send?: SendRequest,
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
    this._beende?.();
    this._beende = null;
  }

  private _verbinde(): void {
    if (this._gestoppt) return;
    const pfad = `/api/crypto/trade/positions/stream?exchange=${encodeURIComponent(this._boerse)}`;
    this._beende = openStream(
      pfad,
      {
        opened: () => {
          this._warte = WARTE_START_MS;
        },
        record: (record) => this._melde(record),
        closed: (grund) => {
          if (grund.startsWith("http_")) this._warte = Math.max(this._warte, WARTE_ABGELEHNT_MS);
          if (grund !== "unreachable") this._melde({ art: "getrennt", grund, endgueltig: false, zeitMs: Date.now() });
          this._spaeter();
        },
      },
      this._send,
    );
  }

  private _spaeter(): void {
    if (this._gestoppt) return;
    this._wiederholer = setTimeout(() => this._verbinde(), this._warte);
    this._warte = Math.min(WARTE_MAX_MS, Math.round(this._warte * WARTE_FAKTOR));
  }

  private _melde(ereignis: unknown): void {
    if (!this._gestoppt) this._broadcast("terminal:crypto:strom", { ...(ereignis as object), boerse: this._boerse });
  }
}

function normalised(boerse: unknown): string | null {
  const name = (typeof boerse === "string" && boerse.trim().toLowerCase()) || "bitget";
  return BOERSE_RE.test(name) ? name : null;
}
