import type { QuickJSContext, QuickJSHandle, QuickJSWASMModule } from 'quickjs-emscripten-core';
import { uptime } from '../clock';
import { guest_source } from './guest';
import { type Encoded, fitting, Membrane, make_error, too_slow } from './membrane';
import type { watch } from './quickjs.bundle.js';

export type Watch = typeof watch;

/** `time` is how many milliseconds a script may keep the app from responding, in all its steps together. */
export const limits = { time: 3000 };
/** For one script. The engine doesn't count the size of buffers and lists, so its heap is watched as well. */
const memory_limit = 32 * 1024 * 1024;
/** Milliseconds after the time limit. By then the engine's own functions are stopped too. */
const grace = 200;
/** Small, because each step inside the engine takes far more of the app's own stack. */
const stack_limit = 128 * 1024;

/** As in guest.ts. */
const mark = '\u0001';
/** A text ends at a NUL for the engine, and half a character becomes another one. */
const changes_on_the_way = /^\u0001|[\0\ud800-\udfff]/u;

/** Why scripts end at the sign-out. Users needn't be told. */
export const signed_out = new Error('The user has signed out');

/** One script, with a heap of its own. */
export class Realm {
  private readonly vm: QuickJSContext;
  private enter: QuickJSHandle | undefined;
  readonly membrane: Membrane;
  private depth = 0;
  /** Infinite until the script's own text runs. */
  private deadline = Number.POSITIVE_INFINITY;
  /** How much of `limits.time` is used up. */
  private used = 0;
  private last_call = 0;
  private heap = 0;
  private runs = 0;
  private script = 0;
  private ended: Error | undefined;
  /** The engine itself has failed, so none of its scripts can go on. */
  broken = false;

  constructor(
    private readonly engine: QuickJSWASMModule,
    private readonly watch: Watch,
  ) {
    const runtime = engine.newRuntime({ memoryLimitBytes: memory_limit, maxStackSizeBytes: stack_limit });
    runtime.setInterruptHandler(() => uptime() > this.deadline);
    this.vm = runtime.newContext();
    this.membrane = new Membrane({
      call: (id, self, values) => {
        if (!this.membrane.pending) this.begin_call();
        return this.ask('call', id, self, values);
      },
      settle: (id, ok, value) => this.settle(id, ok, value),
    });
    this.limit_heap();
  }

  private limit_heap() {
    this.heap = this.engine.getWasmMemory().buffer.byteLength + memory_limit;
  }

  /** Puts the membrane's other side into the engine. */
  private open_membrane(): QuickJSHandle {
    const { vm, membrane } = this;
    const doors = [
      vm.newFunction('host', message => vm.newString(this.answer(vm.getString(message)))),
      vm.newFunction('read', (id, name) =>
        this.quick_answer(() => membrane.read(vm.getNumber(id), vm.getString(name))),
      ),
      vm.newFunction('owns', (id, name) =>
        this.quick_answer(() => membrane.owns(vm.getNumber(id), vm.getString(name))),
      ),
      vm.newFunction('call', (id, self, count, ...values) =>
        this.quick_answer(() => {
          const object = vm.getNumber(self);
          const given = values.slice(0, vm.getNumber(count)).map(value => this.quick_value(value));
          const answer = membrane.call_app(vm.getNumber(id), object ? ['h', object] : ['u'], given);
          return Array.isArray(answer) && answer[0] === 'u' ? undefined : answer;
        }),
      ),
    ];
    const made = vm.unwrapResult(vm.evalCode(guest_source));
    const enter = vm.unwrapResult(vm.callFunction(made, vm.undefined, doors));
    for (const handle of [made, ...doors]) handle.dispose();
    return enter;
  }

  /** True when the script can run again in this realm. */
  get reusable() {
    return !this.ended && !this.membrane.gave_functions;
  }

  /** True while a caller waits for the script, or while something that it has opened is open. */
  get in_use() {
    return this.runs > 0 || this.membrane.has_opened;
  }

  /**
   * Throws a `SyntaxError` if the script's text can't be read. Nothing of the text runs, so that one realm can check
   * all scripts. Making a realm for each takes a phone hundreds of milliseconds.
   */
  check(parameters: string[], text: string) {
    this.used = 0;
    this.limit_heap();
    const failure = this.timed(() => {
      const body = `(function (${parameters}\n) {\n${text}\n})`;
      const read = this.vm.evalCode(body, 'script', { type: 'global', compileOnly: true });
      const error: unknown = read.error && this.vm.dump(read.error);
      (read.error ?? read.value).dispose();
      return error as Error | undefined;
    });
    if (failure) throw make_error(failure.name, failure.message);
  }

  compile(parameters: string[], text: string) {
    this.enter = this.open_membrane();
    this.script = Number(this.ask('compile', parameters, text));
  }

  /**
   * Each call by the app gives the script half of the time back that has passed since the last one. So a script may
   * respond to each typed letter and to each press, but it can't keep itself going.
   */
  private begin_call() {
    if (this.depth) return;
    const now = uptime();
    this.used = Math.max(0, this.used - (now - this.last_call) / 2);
    this.last_call = now;
  }

  async run(values: unknown[]): Promise<unknown> {
    this.begin_call();
    this.runs++;
    try {
      return await this.membrane.enter(this.script, undefined, values);
    } finally {
      this.runs--;
      this.tidy();
    }
  }

  /** Releases the app's objects between runs. */
  private tidy() {
    if (this.runs || this.membrane.pending || !this.reusable) return;
    this.ask('forget', this.script);
    this.membrane.forget();
  }

  /** A script that has signed its user out may run on for a moment. It gets nothing more. */
  private unless_ended<T>(ask: () => T): T {
    if (this.ended) throw this.ended;
    const answer = ask();
    if (this.ended) throw this.ended;
    return answer;
  }

  private answer(message: string): string {
    try {
      const answer = this.unless_ended(() => this.membrane.answer(JSON.parse(message)));
      return fitting(JSON.stringify([true, answer]));
    } catch (error) {
      return JSON.stringify([false, this.membrane.encode(error)]);
    }
  }

  /** Answers a read or a call. See guest.ts for how values cross without JSON. */
  private quick_answer(ask: () => Encoded | undefined): QuickJSHandle | undefined {
    const { vm } = this;
    try {
      const answer = this.unless_ended(ask);
      if (answer === undefined) return undefined;
      if (answer === null) return vm.null;
      if (typeof answer === 'number') return vm.newNumber(answer);
      if (typeof answer === 'boolean') return answer ? vm.true : vm.false;
      if (typeof answer === 'string') {
        if (!changes_on_the_way.test(answer)) return vm.newString(answer);
      } else if (answer[0] === 'h') return vm.newString(`${mark}${answer[2]![0]}${answer[1]}`);
      return vm.newString(fitting(mark + JSON.stringify(answer)));
    } catch (error) {
      return vm.newString(`${mark}!${JSON.stringify(this.membrane.encode(error))}`);
    }
  }

  private quick_value(handle: QuickJSHandle): Encoded {
    const { vm } = this;
    switch (vm.typeof(handle)) {
      case 'undefined':
        return ['u'];
      case 'number':
        return vm.getNumber(handle);
      case 'boolean':
        return !!vm.getNumber(handle);
      case 'string': {
        const text = vm.getString(handle);
        if (!text.startsWith(mark)) return text;
        return text[1] === 'h' ? ['h', Number(text.slice(2))] : JSON.parse(text.slice(1));
      }
    }
    return null;
  }

  private settle(id: number, ok: boolean, value: Encoded) {
    if (this.ended) return;
    try {
      this.ask('settle', id, ok, value);
      this.tidy();
    } catch {
      // The script ran out of time, and its callers have been told.
    }
  }

  /** Runs a step inside the engine. Jobs that wait there run before the outermost step ends. */
  private ask(command: 'compile' | 'call' | 'settle' | 'forget', ...details: unknown[]): Encoded {
    if (this.ended) throw this.ended;
    const message = fitting(JSON.stringify([command, ...details]));
    if (this.depth) return this.unwrap(this.step(message));
    const answer = this.timed(() => {
      const given = this.step(message);
      this.run_jobs();
      return given;
    });
    return this.unwrap(answer);
  }

  /** Does work inside the engine, within the limits of time and memory. */
  private timed<T>(work: () => T): T {
    const began = uptime();
    const outer = { ...this.watch };
    this.deadline = began + limits.time - this.used;
    this.watch.until = Date.now() + limits.time - this.used + grace;
    this.watch.heap = this.heap;
    this.depth++;
    let done: T;
    try {
      done = work();
    } catch (error) {
      throw this.ended ?? this.break_down(error);
    } finally {
      this.depth--;
      this.used += uptime() - began;
      Object.assign(this.watch, outer);
      if (this.ended) this.dispose(this.ended);
    }
    if (this.ended) throw this.ended;
    return done;
  }

  private unwrap([ok, value]: [boolean, Encoded]): Encoded {
    if (!ok) throw this.membrane.decode(value);
    return value;
  }

  private step(message: string): [boolean, Encoded] {
    const { vm } = this;
    const given = vm.newString(message);
    try {
      const result = vm.callFunction(this.enter!, vm.undefined, given);
      if (result.error) {
        const { message: reason } = vm.dump(result.error);
        result.error.dispose();
        throw this.end(reason);
      }
      const text = vm.getString(result.value);
      result.value.dispose();
      return JSON.parse(text);
    } catch (error) {
      throw this.ended ?? this.break_down(error);
    } finally {
      if (!this.broken) given.dispose();
    }
  }

  private run_jobs() {
    const { runtime } = this.vm;
    while (runtime.hasPendingJob()) {
      const result = runtime.executePendingJobs(100);
      const failed = !!result.error;
      result.dispose();
      if (failed || uptime() > this.deadline) throw this.end('interrupted');
    }
  }

  private end(reason: string): Error {
    const message = reason === 'interrupted' ? too_slow : `The script broke off: ${reason}`;
    this.ended ??= new Error(message);
    return this.ended;
  }

  /** After an exception of the app inside it, such as an exhausted stack, the engine is unusable. */
  private break_down(error: unknown): Error {
    this.broken = true;
    return this.end((error as Error)?.message === 'interrupted' ? 'interrupted' : 'too deep');
  }

  end_quietly() {
    this.membrane.end_calls();
    this.dispose(signed_out);
  }

  dispose(reason = new Error('The script has ended')) {
    this.ended ??= reason;
    this.membrane.abandon(this.ended);
    this.membrane.forget();
    // A script can sign the user out. The step in which it does so frees the engine when it ends.
    this.deadline = 0;
    if (this.depth || this.broken || !this.vm.alive) return;
    const { runtime } = this.vm;
    try {
      this.enter?.dispose();
      this.vm.dispose();
      runtime.dispose();
    } catch {
      this.broken = true;
    }
  }
}
