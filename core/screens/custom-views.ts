/*
 * Fetches the built packages of custom views, runs them as browser modules and keeps the outcome
 * in an observable map with one entry per key and channel. A call to ensure joins a running load
 * of the same entry or starts _load, which first asks for the announced hash and returns the held
 * entry if that still matches. Otherwise it fetches the build, checks it, adds its styles,
 * evaluates it and stores the entry. A refused or broken build is stored as an error entry and
 * also thrown. The browser host must set module_loader.load before a build can be evaluated.
 */
import { action, observableRef } from 'mobx';
import type { ComponentType } from 'react';
import { environment } from '../expr/environment';
import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import type { ScreenClass } from '../session/open-screens/screen-types';
import { is_object } from '../session/requests/answers';
import { is_session_over, this_session } from '../session/session-owner';
import type { RequestArgs } from '../session/types';

/**
 * The channels that invalidate clears. An entry stored under another channel name would survive
 * it.
 */
const channels = ['published', 'preview'];

interface BuildError {
  text?: string;
  file?: string;
  line?: number;
}

export interface CustomViewEntry {
  status: 'ok' | 'error';
  /**
   * Compared with the announced hash to decide whether the entry can be reused. An error entry may
   * have one too, but is never reused.
   */
  hash: string | null;
  Component?: ComponentType<{ screen: Screen }>;
  /** Replaces the standard screen class. */
  ScreenClass?: ScreenClass | null;
  errors: BuildError[];
  message?: string;
  /** "published" for all users, "preview" for those who edit the view. */
  channel: string;
}

interface Package {
  /**
   * Goes into the request path, while `key` names the entry, the style element and the module in
   * the developer tools.
   */
  id: ViewId;
  key: string;
}

/** The server's answer to a request for a build. */
interface Bundle {
  status?: string;
  hash?: string | null;
  js?: string;
  css?: string;
  error?: string;
  message?: string;
  errors?: BuildError[];
  // Given before the build itself is loaded.
  published_hash?: string | null;
  preview_hash?: string | null;
}

interface BundleModule {
  default?: CustomViewEntry['Component'];
  CustomScreen?: ScreenClass;
}

interface EnsureOptions {
  /**
   * Fetches the build even if the held hash matches. It has no effect on a call that joins a
   * running load.
   */
  force?: boolean;
  view_id?: ViewId | null;
}

/**
 * Carries the server's answer, or a small object with an error code if the failure arose here.
 * After a failed evaluation, `cause` holds what was thrown.
 */
class BundleError extends Error {
  constructor(
    message: string,
    readonly payload?: Bundle & { cause?: unknown },
  ) {
    super(message);
  }
}

/** Loads a module in the browser. Set by the browser's own entry, because the phone's bundler refuses such code. */
export const module_loader: { load?: (address: string) => Promise<BundleModule> } = {};

const mark = 'data-brimora-custom-view';
const no_component = 'Bundle has no default export (the CustomView component)';

/**
 * Keyed by the server's error code. These texts win over the server's own message, except for
 * "unavailable", which prefers that message.
 */
const messages = new Map([
  ['not_published', () => 'This custom view has not been published yet'],
  ['not_built', () => 'This custom view has not been built on this host yet'],
  ['unavailable', (message?: string) => message || 'The custom view toolchain is unavailable on this host'],
]);

/** The components of custom views, as the server has built them. Code from anywhere else is never run. */
export class CustomViewRegistry {
  /** Replaced as a whole with each change. */
  @observableRef accessor entries: ReadonlyMap<string, CustomViewEntry> = new Map();
  /**
   * Lets simultaneous callers share one promise. A place is freed when its load settles or when
   * the entry is invalidated.
   */
  readonly _inflight = new Map<string, Promise<CustomViewEntry>>();
  /** The latest load of each entry. The result of an older load must not replace it. */
  private readonly newest = new Map<string, object>();

  constructor(readonly connection: Connection) {}

  async _importModule(address: string, _bundle: { key: string; source: string }): Promise<BundleModule> {
    if (environment() !== 'web' || !module_loader.load)
      throw new Error('Custom view packages are only supported on web');
    return module_loader.load(address);
  }
  _createObjectURL(blob: Blob): string | null {
    // Gives null where the platform has no object URLs, so that _evaluate still reaches
    // _importModule, which reports an unsupported host.
    return globalThis.URL?.createObjectURL?.(blob) ?? null;
  }
  _revokeObjectURL(address: string | null) {
    if (address) globalThis.URL?.revokeObjectURL?.(address);
  }

  static entryKey(key: string, channel = 'published'): string {
    return `${key}:${channel}`;
  }
  get(key: string, channel?: string): CustomViewEntry | null {
    return (key && this.entries.get(CustomViewRegistry.entryKey(key, channel))) || null;
  }
  hashFor(key: string, channel?: string): string | null {
    return this.get(key, channel)?.hash ?? null;
  }

  /** Loads the view's current build. One that failed before is loaded again. */
  ensure(
    custom_package: Package,
    channel = 'published',
    options: EnsureOptions = {},
  ): Promise<CustomViewEntry> {
    // The empty default lets a missing package reach the check below, so that the caller gets a
    // rejected promise and not a synchronous exception. An id of 0 is accepted.
    const { id, key } = custom_package ?? {};
    if (!key || id === null || id === undefined)
      return Promise.reject(new Error('CustomViewRegistry.ensure: package {id, key} required'));
    const place = CustomViewRegistry.entryKey(key, channel);
    const running = this._inflight.get(place);
    if (running) return running;
    const load = this._load(custom_package, channel, options);
    this._inflight.set(place, load);
    const forget = () => {
      // After invalidate, a newer load may hold this place. An older one that settles late must
      // not remove it.
      if (this._inflight.get(place) === load) this._inflight.delete(place);
    };
    // Handling both outcomes keeps this derived promise from becoming an unhandled rejection. The
    // caller still gets the failure through `load`.
    load.then(forget, forget);
    return load;
  }

  @action invalidate(custom_package: Package | string) {
    const key = typeof custom_package === 'object' ? custom_package.key : custom_package;
    if (!key) return;
    // The map is observed by reference only, so a deletion in the existing map would go unnoticed.
    const kept = new Map(this.entries);
    for (const channel of channels) {
      const place = CustomViewRegistry.entryKey(key, channel);
      kept.delete(place);
      // Makes the next ensure start a new request instead of joining one that began before the
      // invalidation.
      this._inflight.delete(place);
    }
    this.entries = kept;
  }

  @action _setEntry(key: string, entry: CustomViewEntry) {
    this.entries = new Map(this.entries).set(CustomViewRegistry.entryKey(key, entry.channel), entry);
  }

  async _load(
    { id, key }: Package,
    channel: string,
    { force = false, view_id = null }: EnsureOptions = {},
  ): Promise<CustomViewEntry> {
    const place = CustomViewRegistry.entryKey(key, channel);
    // An empty object serves as an identity: is_newest compares references, so no counter is
    // needed.
    const load = {};
    this.newest.set(place, load);
    // Remembered before the first wait, to be compared with the connection's state once the build
    // has arrived.
    const { api_path } = this.connection;
    const session = this_session(this.connection);
    const path = `/custom-view/${encodeURIComponent(id)}/bundle`;
    const args = () => (view_id === null ? {} : { view_id });

    const meta = (await this._getJson(`${path}/meta`, args())).body ?? {};
    const announced: string | null =
      (channel === 'preview' ? meta.preview_hash : meta.published_hash) || null;
    const held = this.get(key, channel);
    // For example, if "a1" is held and "a1" is announced, the build itself isn't requested.
    // Without an announced hash, it is fetched again.
    if (!force && held?.status === 'ok' && announced && held.hash === announced) return held;

    const { status, body } = await this._getJson(path, { channel, ...args() });
    // A build that was loaded in the previous session must not run in this one.
    if (api_path !== this.connection.api_path || is_session_over(session))
      throw new Error('The session has ended');

    // A function, because the answer can change during each wait and must be asked again before
    // every write.
    const is_newest = () => this.newest.get(place) === load;
    const fail = (
      message: string,
      hash: string | null,
      payload?: BundleError['payload'],
      more = {},
    ): never => {
      // An outdated load still throws for its own caller, but leaves the entry alone. `more` comes
      // last so that it can replace the empty error list.
      if (is_newest()) this._setEntry(key, { status: 'error', hash, errors: [], message, channel, ...more });
      throw new BundleError(message, payload);
    };
    if (!body || body.error || body.status !== 'ok' || typeof body.js !== 'string') {
      const payload = body ?? { error: 'not_available', status: 'missing', errors: [] };
      const errors = Array.isArray(payload.errors) ? payload.errors : [];
      return fail(this._describeFailure(payload, status), payload.hash ?? announced, payload, { errors });
    }
    // The build can change between the two requests. If "a1" was announced and "b2" arrives, it is
    // refused before its code runs. If either hash is absent, there is nothing to compare.
    if (announced && body.hash && body.hash !== announced)
      return fail('The bundle does not match the announced build', announced);

    // The styles are in the page before the entry is stored, so observers don't render the
    // component without them.
    if (is_newest()) this._injectCss(key, body.css);
    let exports: BundleModule;
    try {
      exports = await this._evaluate(key, body.js);
    } catch (cause) {
      // A module can throw something that is not an Error, and then its text form is used.
      const message = `Bundle failed to evaluate: ${(cause as Error)?.message || String(cause)}`;
      return fail(message, body.hash ?? null, { error: 'evaluate', status: 'error', cause });
    }
    const hash = body.hash ?? announced;
    const Component = exports?.default ?? null;
    const ScreenClass = exports?.CustomScreen ?? null;
    if (!Component) {
      const payload = { error: 'no_default_export', status: 'error' };
      return fail(no_component, hash, payload, { Component, ScreenClass });
    }
    const entry: CustomViewEntry = { status: 'ok', hash, Component, ScreenClass, errors: [], channel };
    if (is_newest()) this._setEntry(key, entry);
    return entry;
  }

  /** Also gives the body of a refusal. */
  async _getJson(path: string, args: RequestArgs): Promise<{ status: number; body: Bundle | null }> {
    const abort = typeof AbortController === 'function' ? new AbortController() : undefined;
    const result = await this.connection.dispatch('GET', path, args, true, false, false, abort);
    // A Response gives its own status. If its body is not JSON, the body becomes null and _load
    // treats the build as missing.
    if (typeof Response === 'function' && result instanceof Response)
      return { status: result.status, body: await result.json().catch(() => null) };
    return is_object(result) ? { status: 200, body: result } : { status: 404, body: null };
  }

  _describeFailure({ status, errors, error, message }: Bundle, http_status: number): string {
    const first = status === 'error' && Array.isArray(errors) && errors[0];
    if (first) {
      const { text = 'error', file, line } = first;
      const place = file ? ` (${file}${line ? `:${line}` : ''})` : '';
      return `Build failed: ${text || 'error'}${place}`;
    }
    const known = error && messages.get(error)?.(message);
    return known || message || error || `Custom view bundle unavailable (${http_status})`;
  }

  _injectCss(key: string, css?: string) {
    if (typeof document === 'undefined') return;
    for (const style of document.querySelectorAll(`style[${mark}]`)) {
      // Comparing the attribute here, not in the selector, means that a key with quotes needs no
      // escaping.
      if (style.getAttribute(mark) === key) style.remove();
    }
    // A build without styles still removes those of the previous build.
    if (!css) return;
    const style = document.createElement('style');
    style.setAttribute(mark, key);
    style.textContent = css;
    document.head.appendChild(style);
  }

  async _evaluate(key: string, js: string): Promise<BundleModule> {
    // The browser's developer tools show the module under this name.
    const source = `${js}\n//# sourceURL=brimora-custom-view://${encodeURIComponent(key)}/bundle.js`;
    const address = this._createObjectURL(new Blob([source], { type: 'text/javascript' }));
    try {
      // The await matters: without it, the address would be revoked before the import has finished
      // loading from it.
      return await this._importModule(address ?? '', { key, source });
    } finally {
      this._revokeObjectURL(address);
    }
  }
}
