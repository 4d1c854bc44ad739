import { isRecord } from "../../../src/page-api/is-record";
import { type BrokenChannel, isTime, readBoundary } from "./formation-types";

/** At most this many channels are read. The server sends the newest first, so only old ones are left out. */
const MAX_READ = 32;
/** For how many candles after its break a channel stays visible. */
const SHOWN_CANDLES = 60;

/** Returns the recently broken channels of one timeframe. Invalid channels are skipped. */
export function validateBrokenChannels(tf: string, { gebrochene, formationen }: Record<string, unknown>) {
  const channels: BrokenChannel[] = [];
  const taken = new Set<unknown>(
    Array.isArray(formationen) ? formationen.map((other) => isRecord(other) && other.id) : [],
  );
  for (const raw of Array.isArray(gebrochene) ? gebrochene.slice(0, MAX_READ) : []) {
    const channel = isRecord(raw) ? readChannel(tf, raw) : null;
    if (!channel || taken.has(channel.id)) continue;
    taken.add(channel.id);
    channels.push(channel);
  }
  return channels;
}

function readChannel(tf: string, raw: Record<string, unknown>): BrokenChannel | null {
  const { id, typ, seit, quelle, gebrochenSeitKerzen: past, sichtbarNochKerzen: left } = raw;
  const bruch = isRecord(raw.bruch) ? raw.bruch : {};
  const { time, richtung, art } = bruch;
  const [obere, untere] = [readBoundary(raw.obere), readBoundary(raw.untere)];
  if (typeof id !== "string" || !isPlainId(id) || (typ !== "kanal_steigend" && typ !== "kanal_fallend")) return null;
  if (!isTime(seit) || !isTime(time) || time < seit || quelle !== "gedaechtnis") return null;
  if ((richtung !== "hoch" && richtung !== "tief") || (art !== "ausbruch" && art !== "verletzung")) return null;
  if (!isWhole(past) || !isWhole(left) || past < 0 || left <= 0 || past + left !== SHOWN_CANDLES) return null;
  if (!obere || !untere || obere[1].time <= obere[0].time || untere[1].time <= untere[0].time) return null;
  return { id, typ, tf, obere, untere, bruch: { time, richtung } };
}

const isWhole = (value: unknown): value is number => Number.isInteger(value);

/** Returns true if the id is valid. It must not contain "|", which separates the keys in a `FormationSelection`. */
const isPlainId = (id: string) =>
  id.length >= 1 && id.length <= 80 && !id.includes("|") && [...id].every((letter) => letter >= " ");
