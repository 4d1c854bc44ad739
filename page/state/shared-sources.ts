import { type Listener, SharedPush } from "./shared-push";

interface Source {
  end(): void;
}

/**
 * Shares one source, such as the positions of one exchange, between all its listeners. The source opens with the first
 * listener and ends with the last. A new listener immediately gets the last value.
 */
export class SharedSources<Wanted, Value, S extends Source> {
  private readonly _feeds = new Map<string, Feed<Value, S>>();

  constructor(
    private readonly _keyOf: (wanted: Wanted) => string,
    private readonly _open: (wanted: Wanted, tell: Listener<Value>) => S,
  ) {}

  /** Adds a listener. Returns a function that removes it. */
  subscribe(wanted: Wanted, listener: Listener<Value>): () => void {
    const key = this._keyOf(wanted);
    const feed = this._feeds.get(key) ?? new Feed<Value, S>((tell) => this._open(wanted, tell));
    this._feeds.set(key, feed);
    return feed.join(listener);
  }

  /** Returns the source for `wanted`, or undefined if this source has no listeners and so isn't open. */
  sourceOf(wanted: Wanted): S | undefined {
    return this._feeds.get(this._keyOf(wanted))?.source;
  }

  /** Returns all open sources. */
  sources(): S[] {
    return [...this._feeds.values()].flatMap(({ source }) => source ?? []);
  }
}

class Feed<Value, S extends Source> {
  source: S | undefined;
  private _told: { value: Value } | undefined;
  private readonly _push = new SharedPush<Value>(() => {
    this._begin();
    return () => this._end();
  });

  constructor(private readonly _open: (tell: Listener<Value>) => S) {}

  join(listener: Listener<Value>): () => void {
    const told = this._told;
    const leave = this._push.add(listener);
    try {
      if (told) listener(told.value);
    } catch (error) {
      console.error(error);
    }
    return leave;
  }

  private _begin(): void {
    let source: S | undefined;
    source = this._open((value) => {
      if (this.source !== source) return;
      this._told = { value };
      this._push.send(value);
    });
    this.source = source;
  }

  private _end(): void {
    this.source?.end();
    this.source = undefined;
    this._told = undefined;
  }
}
