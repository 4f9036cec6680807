// A phone that runs the app's own bundle for Android or iOS, with React Native's own code. Only native modules and
// native views have stand-ins.
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import vm from 'node:vm';
import { expo } from './native/expo.ts';
import { lay_out, type Place } from './native/layout.ts';
import { Network } from './native/network.ts';
import { insets, native_modules } from './native/react-native.ts';
import {
  describe,
  has_name,
  is_input,
  is_overlay,
  name_of,
  type Path,
  reachable,
  text_of,
} from './native/screen.ts';
import { type NativeDatabase, sqlite } from './native/sqlite.ts';
import { type NativeView, Views } from './native/views.ts';
import { worklets } from './native/worklets.ts';

type Sheet = 'files' | 'share' | 'date' | 'time';
export type System = 'android' | 'ios';

const scripts = new Map<string, vm.Script>();

/** The app's bundle, compiled once for all phones of a test file. */
function the_app(folder: string): vm.Script {
  const known = scripts.get(folder);
  if (known) return known;
  const file = readdirSync(folder, { recursive: true, encoding: 'utf8' }).find(name => name.endsWith('.js'));
  if (!file) throw new Error(`The app is not built in ${folder}`);
  const script = new vm.Script(readFileSync(path.join(folder, file), 'utf8'), { filename: 'app.js' });
  scripts.set(folder, script);
  return script;
}

/** In ms: how long the user waits for something on the screen. High enough for a busy machine. */
const patience = Number(process.env.PATIENCE ?? 60_000);
const pause = (time: number) => new Promise<void>(done => setTimeout(done, time));
/** Milliseconds between two frames. */
const frame = 16;

type Name = string | RegExp;
const fits = (name: Name, text: string) => (typeof name === 'string' ? name === text : name.test(text));

export class Phone {
  readonly size = { width: 390, height: 844 };
  readonly network = new Network(
    (...event) => this.emit(...event),
    uri => this.read_file(uri),
    () => this.app.has_ended,
  );

  // What the phone keeps when the app ends.
  readonly entries = new Map<string, string>();
  readonly secrets = new Map<string, string>();
  readonly files = new Map<string, Buffer>();
  private readonly databases = new Map<string, NativeDatabase>();

  /** Errors that the app reports to React Native, which may end it on a real phone. */
  readonly errors: string[] = [];
  /** What the screen reader was asked to say. */
  readonly announced: string[] = [];
  /** Addresses and files that the app opened in other apps. */
  readonly opened: string[] = [];

  private readonly timers = new Set<ReturnType<typeof setTimeout>>();
  private views = new Views(this.size, () => {});
  private engine: vm.Context = {};
  private modules = new Map<string, () => { emit(event: string, ...values: unknown[]): void }>();
  is_running = false;
  /** The splash screen covers the app until the app removes it. */
  private is_covered = true;
  /** An ended app still continues its resolved promises. Its new timers, requests and queries must do nothing. */
  private app = { has_ended: false };
  private focused?: number;
  private readonly inputs = new Map<number, { text: string; events: number }>();
  private last_touch = 0;
  private will_lay_out = false;
  private readonly places = new Map<number, Place>();
  private read?: { name: string; path: Path }[];

  constructor(
    readonly system: System,
    private readonly folder: string,
  ) {}

  // ------------------------------------------------------------------ the app

  async start() {
    // Lets the resolved promises of an ended app run out before the phone answers again.
    await pause(0);
    this.app = { has_ended: false };
    this.is_covered = true;
    this.sheet = undefined;
    this.inputs.clear();
    this.places.clear();
    this.will_lay_out = false;
    this.focused = undefined;
    const __OPSQLiteProxy = await sqlite(this.databases, this.app);
    this.views = new Views(this.size, (view, name, args) => this.command(view, name, args));
    this.views.on_change = () => {
      this.read = undefined;
      if (!this.will_lay_out) this.later(() => this.report_places());
      this.will_lay_out = true;
    };
    const modules = new Map<string, object>(Object.entries(native_modules(this)));
    modules.set('NativeDOMCxx', this.views.elements());
    const module = (name: string) => modules.get(name);
    const engine: vm.Context = vm.createContext({
      ...this.clock(),
      TextEncoder,
      atob,
      btoa,
      performance: { now: () => performance.now() },
      nativePerformanceNow: () => performance.now(),
      nativeLoggingHook() {},
      nativeFabricUIManager: this.views.manager(),
      nativeModuleProxy: new Proxy({}, { get: (_, name) => module(String(name)) }),
      __turboModuleProxy: module,
      RN$Bridgeless: true,
      RN$LegacyInterop_UIManager_getConstants: () => ({}),
      RN$LegacyInterop_UIManager_getConstantsForViewManager: () => null,
      RN$registerCallableModule: (name: string, get: () => never) => void this.modules.set(name, get),
      __RUNTIME_KIND: 1,
      __callMicrotasks() {},
      _getAnimationTimestamp: () => performance.now(),
      __workletsModuleProxy: worklets(this, code => vm.runInContext(`(${code}\n)`, engine) as never),
      __OPSQLiteProxy,
      expo: expo(this),
      // Makes the animation library work without its own native engine.
      jest: {},
    });
    engine.global = engine;
    this.engine = engine;
    the_app(this.folder).runInContext(engine);
    this.is_running = true;
    engine.RN$AppRegistry.runApplication('main', { rootTag: 1, initialProps: {}, fabric: true });
  }

  /** Ends the app, as the system does when it needs memory. */
  stop() {
    this.is_running = false;
    this.app.has_ended = true;
    for (const timer of this.timers) clearTimeout(timer);
    this.timers.clear();
    this.network.stop();
    this.modules.clear();
  }

  restart() {
    this.stop();
    return this.start();
  }

  remove_splash() {
    this.is_covered = false;
  }

  /** The back key left the app. */
  leave() {
    this.is_running = false;
  }

  /** Runs something in the app, unless it has ended by then. */
  later(run: () => void, time = 0, repeats = false): number {
    if (this.app.has_ended) return 0;
    const timer = (repeats ? setInterval : setTimeout)(() => {
      if (!repeats) this.timers.delete(timer);
      this.guard(run);
    }, time);
    this.timers.add(timer);
    return Number(timer);
  }

  private clock() {
    type Run = (...values: unknown[]) => void;
    const end = (timer?: number) => clearTimeout(timer);
    return {
      setTimeout: (run: Run, time?: number, ...values: unknown[]) => this.later(() => run(...values), time),
      setInterval: (run: Run, time?: number, ...values: unknown[]) =>
        this.later(() => run(...values), time, true),
      requestAnimationFrame: (draw: Run) => this.later(() => draw(performance.now()), frame),
      clearTimeout: end,
      clearInterval: end,
      cancelAnimationFrame: end,
    };
  }

  private guard(work: () => void) {
    try {
      work();
    } catch (error) {
      this.errors.push(error instanceof Object && 'stack' in error ? String(error.stack) : String(error));
    }
  }

  /** Sends what native views report of themselves when they appear, or change their size. */
  private report_places() {
    this.will_lay_out = false;
    const report = (view: NativeView, place: Place) => {
      const known = this.places.get(view.tag);
      this.places.set(view.tag, place);
      if (!known && view.name === 'RNCSafeAreaProvider')
        this.send(view, 'topInsetsChange', { insets, frame: { x: 0, y: 0, ...this.size } });
      if (!/Text/.test(view.name) && view.children.some(({ name }) => name === 'RCTRawText'))
        this.errors.push(`A text stands outside of \`Text\`, which ends the app: ${text_of(view)}`);
      // It opens no modal, and no sheet of the system, while another modal closes.
      if (!known && this.system === 'ios' && view.name === 'RCTModalHostView')
        this.errors.push('A modal of React Native can stay closed on iOS: take `Window` of src/ui');
      if (view.props.onLayout && (known?.y !== place.y || known.height !== place.height))
        this.send(view, 'topLayout', { layout: place });
    };
    for (const view of this.views.all) lay_out(view, { x: 0, y: 0, ...this.size }, report);
  }

  /** Sends an event of the system to the app. */
  emit(event: string, ...values: unknown[]) {
    if (this.is_running)
      this.guard(() =>
        this.modules
          .get('RCTDeviceEventEmitter')?.()
          .emit(event, ...values),
      );
  }

  /** Copies bytes into the class that the app's engine knows. */
  bytes(content: Uint8Array): Uint8Array {
    return vm.runInContext('content => Uint8Array.from(content)', this.engine)(content);
  }

  read_file(uri: string): Buffer {
    const content = this.files.get(uri);
    if (!content) throw new Error(`There is no file ${uri}`);
    return content;
  }

  network_state() {
    const isConnected = this.network.is_connected;
    return { type: isConnected ? 'wifi' : 'none', isConnected, isInternetReachable: null, details: null };
  }

  set_network(is_connected: boolean) {
    this.network.is_connected = is_connected;
    this.emit('netInfo.networkStatusDidChange', this.network_state());
  }

  // ------------------------------------------------------------------ the system's own sheets

  private sheet?: { kind: Sheet; finish(choice?: string): void };

  /** Opens a sheet of the system over the app. It ends when the user chooses something, or cancels. */
  system_sheet<Result>(kind: Sheet, answer: (choice?: string) => Result): Promise<Result> {
    return new Promise(done => {
      this.sheet = { kind, finish: choice => done(answer(choice)) };
    });
  }

  /** Chooses something in a sheet of the system, such as a file's address. Without a choice, it is cancelled. */
  async choose(kind: Sheet, choice?: string) {
    const sheet = await this.until(() => this.sheet?.kind === kind && this.sheet, `sheet for ${kind}`);
    // iOS keeps these windows of the app above its own sheets.
    const window = this.system === 'ios' && reachable(this.views.all)[0]?.find(is_overlay);
    if (window) throw new Error(`A window of the app covers the sheet for ${kind}`);
    this.sheet = undefined;
    sheet.finish(choice);
    await pause(0);
  }

  /** The app closes a sheet, if it is open. */
  dismiss(kind: Sheet): boolean {
    if (this.sheet?.kind !== kind) return false;
    this.sheet.finish();
    this.sheet = undefined;
    return true;
  }

  // ------------------------------------------------------------------ the keyboard

  private command(view: NativeView, name: string, args: unknown[]) {
    if (name === 'focus') this.later(() => this.focus(view));
    if (name === 'blur' && this.focused === view.tag) this.later(() => this.close_keyboard());
    if (name === 'setTextAndSelection' && typeof args[1] === 'string') this.input(view).text = args[1];
  }

  private input({ tag, props }: NativeView) {
    const known = this.inputs.get(tag) ?? { text: String(props.text ?? ''), events: 0 };
    this.inputs.set(tag, known);
    return known;
  }

  /** The first native view on the screen for which `fits` is true. */
  find(fits: (view: NativeView) => boolean): NativeView | undefined {
    return reachable(this.views.all)
      .map(each => each.at(-1)!)
      .find(fits);
  }

  get is_keyboard_open() {
    return this.focused !== undefined;
  }

  /** Sends an event of a native view to the app. */
  send(view: NativeView, type: string, payload?: object) {
    this.guard(() => this.views.event(view, type, payload));
  }

  private keyboard(is_open: boolean) {
    const height = is_open ? 300 : 0;
    const endCoordinates = { screenX: 0, screenY: this.size.height - height, width: this.size.width, height };
    const event = { duration: 0, easing: 'keyboard', endCoordinates, startCoordinates: endCoordinates };
    const change = is_open ? 'Show' : 'Hide';
    if (this.system === 'ios') this.emit(`keyboardWill${change}`, event);
    this.emit(`keyboardDid${change}`, event);
    const controlled = { height, duration: 0, timestamp: Date.now(), target: 0, type: 'default' };
    this.emit(`KeyboardController::keyboardWill${change}`, controlled);
    this.emit(`KeyboardController::keyboardDid${change}`, controlled);
  }

  private focus(view: NativeView) {
    if (this.focused === view.tag || view.props.editable === false) return;
    const was_open = this.is_keyboard_open;
    const former = this.find(({ tag }) => tag === this.focused);
    this.focused = view.tag;
    if (former) this.send(former, 'topBlur');
    this.send(view, 'topFocus');
    if (!was_open) this.keyboard(true);
  }

  close_keyboard() {
    const view = this.find(({ tag }) => tag === this.focused);
    if (!this.is_keyboard_open) return;
    this.focused = undefined;
    if (view) this.send(view, 'topEndEditing', { text: this.input(view).text });
    if (view) this.send(view, 'topBlur');
    this.keyboard(false);
  }

  // ------------------------------------------------------------------ the user

  /** Waits until `look` finds something on the screen. */
  async until<Found>(look: () => Found | undefined | false, what: string): Promise<Found> {
    const end = Date.now() + patience;
    for (;;) {
      const found = look();
      if (found) return found;
      if (Date.now() > end)
        throw new Error(`There is no ${what}. On the screen:\n${describe(this.views.all)}`);
      await pause(10);
    }
  }

  /** The views that have a name for the user, each with its ancestors. Read once for each change of the screen. */
  private get named(): { name: string; path: Path }[] {
    if (this.is_covered) return [];
    this.read ??= reachable(this.views.all)
      .filter(each => has_name(each.at(-1)!))
      .map(each => ({ name: name_of(each.at(-1)!), path: each }));
    return this.read;
  }

  /** The views with this name, each with its ancestors. The innermost view of a name counts. */
  all(name: Name): Path[] {
    const found = this.named.filter(each => fits(name, each.name)).map(each => each.path);
    const labelled = found.filter(each => each.at(-1)!.props.accessibilityLabel !== undefined);
    const best = labelled.length ? labelled : found;
    return best.filter(each => !best.some(other => other !== each && other.includes(each.at(-1)!)));
  }

  /** The native views on the screen. */
  get screen(): NativeView[] {
    return this.views.all;
  }

  /** Waits until no request is on its way, and the screen shows the answers. */
  async settle() {
    const end = Date.now() + patience;
    for (let quiet = 0; quiet < 5 && Date.now() < end; quiet = this.network.is_busy ? 0 : quiet + 1)
      await pause(20);
  }

  sees(name: Name): boolean {
    return this.all(name).length > 0;
  }

  see(name: Name) {
    return this.until(() => this.all(name).at(-1), `"${name}"`);
  }

  /** Puts a finger on a view. The returned function ends the touch: the finger lifts, or begins to scroll. */
  private put_finger(found: Path): (end: 'lifts' | 'scrolls') => void {
    const target = found.at(-1)!;
    const number = ++this.last_touch;
    // Each touch has a place of its own: the app ignores a quick second one at the same place.
    const place = { pageX: (number * 50) % 1000, pageY: 10 * number, locationX: 1, locationY: 1 };
    const touch = { identifier: 0, target: target.tag, timestamp: Date.now(), force: 1, ...place };
    const send = (type: string, touches: object[]) =>
      this.send(target, type, { ...touch, touches, changedTouches: [touch] });
    send('topTouchStart', [touch]);
    return end => send(end === 'lifts' ? 'topTouchEnd' : 'topTouchCancel', []);
  }

  /** Touches a view, and lifts the finger. React Native decides what the touch does. */
  private async touch(found: Path) {
    const target = found.at(-1)!;
    const end = this.put_finger(found);
    await pause(0);
    end('lifts');
    // The system itself gives the focus to a text field.
    if (is_input(target)) this.focus(target);
    // The app begins the work of a press after the next frame.
    await pause(frame);
    await pause(0);
  }

  async press(name: Name) {
    await this.touch(await this.see(name));
  }

  /** Like `press`, but the finger stays until the returned function is called. */
  async hold(name: Name) {
    return this.put_finger(await this.see(name));
  }

  /** Activates a control as Android's screen reader does, which sends no touch. iOS sends one. */
  async press_by_screen_reader(name: Name) {
    const found = await this.see(name);
    if (this.system === 'ios') return this.touch(found);
    const control = found.findLast(({ props }) => props.onClick || props.focusable || props.accessible);
    if (!control) throw new Error(`The screen reader can't press "${name}"`);
    this.send(control, 'topClick');
    await pause(0);
  }

  /** Replaces the text of a field. */
  async type(name: Name, text: string) {
    const found = await this.see(name);
    const view = found.findLast(is_input);
    if (!view) throw new Error(`"${name}" is not a text field`);
    await this.touch([...found.slice(0, found.indexOf(view)), view]);
    const input = this.input(view);
    input.text = text;
    input.events++;
    this.send(view, 'topChange', { text, eventCount: input.events });
    await pause(0);
  }

  /** The text in a field. */
  text(name: Name): string | undefined {
    const view = this.all(name).flat().findLast(is_input);
    return view && this.input(view).text;
  }

  /** Android's back key. */
  async back() {
    const open = reachable(this.views.all)[0];
    const window = open?.findLast(({ name }) => name === 'RCTModalHostView');
    if (this.is_keyboard_open) this.close_keyboard();
    else if (window) this.send(window, 'topRequestClose');
    else this.emit('hardwareBackPress');
    await pause(0);
  }
}
