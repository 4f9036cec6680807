import { action, computed, observable, observableRef, observableShallow, runInAction } from 'mobx';
import type { ComponentType } from 'react';
import { uptime } from '../../expr/clock';
import { new_uuid } from '../../expr/common/uuid';
import type { Locale } from '../language/locale';
import { translated } from '../language/translated';

export type SnackLevel = 'success' | 'info' | 'warning' | 'error';

interface SnackAction {
  label: string;
  callback?: () => unknown;
}

export interface SnackOptions {
  message: string;
  /** The name of the record that the message concerns. The screen may show another one by now. */
  about?: string;
  /** Any text. Aliases and capital letters are understood. */
  level?: string;
  /** Milliseconds. Missing or 0 means the default for the level. A long message stays longer. */
  timeout?: number;
  persistant?: boolean;
  action?: SnackAction;
}

interface DialogAction {
  name: string;
  color?: string;
  /** A truthy result closes the dialog. */
  callback?: () => unknown;
}

export interface DialogOptions {
  message: string;
  html?: boolean;
  actions?: DialogAction[];
  /** True if the dialog opens by itself, while the user may be doing something else. */
  interrupts?: boolean;
}

export interface SnackProps {
  snack: SnackNotification;
  position: number;
  target: string;
}

export interface DialogProps {
  dialog: DialogNotification;
  position: number;
  target: string;
  [extra: string]: unknown;
}

const default_timeouts: { [name in SnackLevel]: number } = {
  success: 3000,
  info: 5000,
  warning: 6000,
  error: 8000,
};
const level_names = new Map<string, SnackLevel>([
  ['success', 'success'],
  ['info', 'info'],
  ['warning', 'warning'],
  ['error', 'error'],
  ['sucessfull', 'success'],
  ['successfull', 'success'],
  ['successful', 'success'],
  ['ok', 'success'],
  ['warn', 'warning'],
  ['danger', 'error'],
]);
/** How long a message stays, in milliseconds: at least as long as a slow reader needs. Servers can write long texts. */
export const reading_time = (text: string, least: number) => Math.max(least, 60 * text.length);
/** Milliseconds for the leaving animation. */
const leave_delay = 150;

export function normalizeSnackLevel(level?: unknown): SnackLevel {
  if (!level) return 'success';
  return level_names.get(String(level).toLowerCase()) ?? 'info';
}

export class SnackNotification {
  static readonly script_members = 'all';

  readonly id = new_uuid();
  /** Changes while the work that it reports goes on. */
  @observable accessor message: string;
  readonly about: string;
  readonly level: SnackLevel;
  readonly persistant: boolean;
  readonly timeout: number | false;
  readonly action: SnackAction | null;
  remaining: number;
  timer: ReturnType<typeof setTimeout> | null = null;
  started_at = 0;
  @observable accessor count = 1;
  @observable accessor restart_key = 0;
  @observable accessor leaving = false;

  constructor(
    options: SnackOptions,
    readonly manager: NotificationManager,
  ) {
    this.message = options.message;
    this.about = options.about ?? '';
    this.level = normalizeSnackLevel(options.level);
    this.persistant = !!options.persistant;
    this.timeout =
      !this.persistant && reading_time(this.text, options.timeout || default_timeouts[this.level]);
    this.remaining = this.timeout || 0;
    this.action = options.action?.label ? options.action : null;
  }

  /** The message in the user's language, as hosts show it. */
  get text(): string {
    const message = translated(this.manager.locale, this.message);
    return this.about ? `${this.about}: ${message}` : message;
  }

  start() {
    if (this.persistant || this.timer !== null || this.leaving) return;
    this.started_at = uptime();
    this.timer = setTimeout(() => {
      this.timer = null;
      this.remaining = 0;
      this.remove();
    }, this.remaining);
  }

  pause() {
    if (this.timer === null) return;
    this.stop_timer();
    this.remaining = Math.max(0, this.remaining - (uptime() - this.started_at));
  }

  @action bump() {
    this.stop_timer();
    this.remaining = this.timeout || 0;
    this.count++;
    this.restart_key++;
  }

  @action set_message(message: string) {
    this.message = message;
  }

  runAction(): unknown {
    const callback = this.action?.callback;
    this.remove();
    return typeof callback === 'function' ? callback() : undefined;
  }

  remove() {
    this.stop_timer();
    this.manager.removeSnack(this.id);
  }

  private stop_timer() {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
  }
}

export class DialogNotification {
  static readonly script_members = 'all';

  readonly id = new_uuid();
  readonly html: boolean;
  readonly interrupts: boolean;
  @observable accessor message: string;
  @observableRef accessor actions: DialogAction[];
  /** The callbacks of buttons that are still running. */
  @observableShallow accessor running = new Map<() => unknown, { since: number; done: Promise<void> }>();

  constructor(
    options: DialogOptions,
    readonly manager: NotificationManager,
    readonly body_component?: ComponentType<{ dialog: DialogNotification }>,
  ) {
    this.message = options.message;
    this.html = !!options.html;
    this.interrupts = !!options.interrupts;
    this.actions = options.actions ?? [];
  }

  @computed get is_open(): boolean {
    return this.manager.dialog_queue.includes(this);
  }

  /**
   * Runs a button's callback. The dialog closes if the result is truthy, and stays open otherwise or after a failure.
   * A second press waits for the first one.
   */
  async callbackWrapper(callback?: () => unknown): Promise<void> {
    if (!callback) return this.remove();
    return this.running.get(callback)?.done ?? this.run(callback);
  }
  private run(callback: () => unknown): Promise<void> {
    const work = async () => {
      if (await callback()) this.remove();
    };
    const done = work().finally(() => runInAction(() => this.running.delete(callback)));
    runInAction(() => this.running.set(callback, { since: uptime(), done }));
    return done;
  }

  remove() {
    this.manager.removeDialog(this.id);
  }
}

/** Queues and times short messages and dialogs. The host draws them. */
export class NotificationManager {
  /** The components that draw messages are left out, because a script could replace them to show any content. */
  static readonly script_members = [
    'snack_queue',
    'visible_snacks',
    'hidden_snack_count',
    'current_snack_messages',
    'addSnack',
    'removeSnack',
    'clearSnacks',
    'dialog_queue',
    'addDialog',
    'removeDialog',
    'clearDialogs',
  ];

  @observableShallow accessor snack_queue: SnackNotification[] = [];
  @observableShallow accessor dialog_queue: DialogNotification[] = [];
  @observableRef accessor snack_component: ComponentType<SnackProps> | '' = '';
  @observableRef accessor dialog_component:
    | { component: ComponentType<DialogProps>; extra_props: { [name: string]: unknown } }
    | '' = '';
  locale?: Locale;
  readonly max_visible_snacks = 3;
  snacks_paused = false;

  @computed get visible_snacks(): SnackNotification[] {
    return this.snack_queue.slice(-this.max_visible_snacks);
  }

  @computed get hidden_snack_count(): number {
    return Math.max(0, this.snack_queue.length - this.max_visible_snacks);
  }

  get current_snack_messages(): string[] {
    return this.snack_queue.map(snack => snack.message);
  }

  /** Shows a message, and gives its snack. If an equal message is already queued, that one counts up instead. */
  @action addSnack(options: SnackOptions): SnackNotification {
    const { about = '', message } = options;
    const level = normalizeSnackLevel(options.level);
    let snack = this.snack_queue.find(
      queued =>
        !queued.leaving && queued.message === message && queued.about === about && queued.level === level,
    );
    if (snack) snack.bump();
    else {
      snack = new SnackNotification(options, this);
      this.snack_queue.push(snack);
    }
    this.syncSnackTimers();
    return snack;
  }

  @action removeSnack(id: string): false {
    const snack = this.snack_queue.find(queued => queued.id === id);
    if (snack && !snack.leaving) {
      snack.leaving = true;
      setTimeout(() => this.dropSnack(id), leave_delay);
    }
    return false;
  }

  @action dropSnack(id: string): false {
    const place = this.snack_queue.findIndex(queued => queued.id === id);
    if (place < 0) return false;
    this.snack_queue.splice(place, 1);
    if (!this.snack_queue.length) this.snacks_paused = false;
    this.syncSnackTimers();
    return false;
  }

  clearSnacks() {
    for (const snack of [...this.snack_queue]) snack.remove();
  }

  @action pauseSnacks() {
    this.snacks_paused = true;
    this.syncSnackTimers();
  }

  @action resumeSnacks() {
    this.snacks_paused = false;
    this.syncSnackTimers();
  }

  /** Only the newest snacks count down; the others keep the time they have left. */
  syncSnackTimers() {
    const visible = new Set(this.visible_snacks);
    for (const snack of this.snack_queue) {
      if (this.snacks_paused || !visible.has(snack)) snack.pause();
      else snack.start();
    }
  }

  @action addDialog(
    options: DialogOptions,
    back = false,
    body_component?: ComponentType<{ dialog: DialogNotification }>,
  ): DialogNotification {
    const actions =
      back && Array.isArray(options.actions)
        ? [{ name: translated(this.locale, '< Back'), color: 'off' }, ...options.actions]
        : options.actions;
    const dialog = new DialogNotification({ ...options, actions }, this, body_component);
    this.dialog_queue.push(dialog);
    return dialog;
  }

  @action removeDialog(id: string): false {
    const place = this.dialog_queue.findIndex(queued => queued.id === id);
    if (place >= 0) this.dialog_queue.splice(place, 1);
    return false;
  }

  @action clearDialogs() {
    this.dialog_queue = [];
  }

  /** For the next user. New lists, because a script of a view may have changed the former ones. */
  @action start_anew() {
    this.clearDialogs();
    this.snack_queue = [];
    this.snacks_paused = false;
  }

  @action setSnackComponent(component: ComponentType<SnackProps>) {
    this.snack_component = component;
  }

  @action setDialogComponent(
    component: ComponentType<DialogProps>,
    extra_props: { [name: string]: unknown } = {},
  ) {
    this.dialog_component = { component, extra_props };
  }
}
