import type { QuickJSWASMModule } from 'quickjs-emscripten-core';
import { at_most } from '../common/at-most';
import { called_by, type ScriptRun, session, set_session } from './caller';
import { Realm, signed_out, type Watch } from './realm';

/** A script that the server attaches to a view. It has a heap of its own, and sees only what is passed to it. */
export interface Script {
  /** Rejects with a `SyntaxError` when the text can't be read, and with another error when scripts can't run now. */
  check(): Promise<void>;
  /** Runs the script and waits for a promise that it returns. Rejects with what the script throws. */
  run(...values: unknown[]): Promise<unknown>;
  /** Like `run`. What the script calls in the app finds this run in `script_run`, even after the script has waited. */
  run_as(run: ScriptRun, ...values: unknown[]): Promise<unknown>;
}

interface Engine {
  module: QuickJSWASMModule;
  watch: Watch;
  /** Checks the texts of all scripts, and runs none. */
  checker: Realm;
}
let engine: Promise<Engine> | undefined;

async function read_engine(): Promise<Engine> {
  const { load_quickjs, watch } = await import('./quickjs.bundle.js');
  const module = await load_quickjs();
  return { module, watch, checker: new Realm(module, watch) };
}

/** Loads a megabyte of code, and only when a view has scripts. A browser loads it over the network. */
function load_engine(): Promise<Engine> {
  engine ??= at_most(60_000, read_engine()).then(loaded => {
    if (!loaded) throw new Error('The scripts were not loaded');
    return loaded;
  });
  engine.catch(() => {
    engine = undefined;
  });
  return engine;
}

/** Compiled scripts by their text, the last used one at the end. A view that is opened again finds them here. */
const ready = new Map<string, Realm>();
const most_ready = 24;
/** Scripts that gave functions to the app, such as the answers of a dialog. They stay alive for these. */
const retired: Realm[] = [];
const most_retired = 24;

function end_all(end: (realm: Realm) => void) {
  for (const realm of [...ready.values(), ...retired]) end(realm);
  ready.clear();
  retired.length = 0;
}

function drop_broken_engine() {
  end_all(realm => {
    realm.broken = true;
    realm.dispose();
  });
  engine = undefined;
}

/** The session that the server has ended. It goes on if its user signs in again. */
let interrupted: object | undefined;

/** Ends all scripts without a result at the sign-out, so that they ask neither this user nor the next one anything. */
export function end_scripts() {
  set_session({});
  interrupted = undefined;
  end_all(realm => realm.end_quietly());
}

/**
 * Stops all scripts when the server ends the session. Otherwise they could read what is typed into the sign-in form,
 * which may have scripts of its own.
 */
export function pause_scripts() {
  interrupted ??= session;
  set_session({});
  for (const [key, realm] of [...ready]) if (realm.in_use || realm.membrane.pending) retire(key);
  for (const realm of retired) realm.membrane.pause();
}

/** Continues the scripts, because their user has signed in again. */
export function resume_scripts() {
  set_session(interrupted ?? session);
  interrupted = undefined;
  for (const realm of retired) realm.membrane.resume();
}

/** Takes a script out of use, but keeps it alive for the functions that it gave to the app. */
function retire(key: string) {
  if (retired.length === most_retired) {
    const unused = retired.findIndex(realm => !realm.in_use);
    retired.splice(Math.max(0, unused), 1)[0]!.dispose();
  }
  retired.push(ready.get(key)!);
  ready.delete(key);
}

async function realm_for(key: string, text: string, parameters: string[]): Promise<Realm> {
  const loaded = await load_engine();
  let realm = ready.get(key);
  if (!realm) {
    realm = new Realm(loaded.module, loaded.watch);
    try {
      realm.compile(parameters, text);
    } catch (error) {
      if (realm.broken) drop_broken_engine();
      realm.dispose();
      throw error;
    }
  }
  ready.delete(key);
  ready.set(key, realm);
  if (ready.size > most_ready) retire(ready.keys().next().value!);
  return realm;
}

/**
 * A function with this text as its body. Parameters are written as in a function's head: `{ value, record }` takes an
 * object apart. The engine is loaded by the first check or run.
 */
export function compile_script(text: string, parameters: string[]): Script {
  const key = JSON.stringify([parameters, text]);
  const own_session = session;
  const run_as = async (run: ScriptRun, ...values: unknown[]) => {
    const realm = await realm_for(key, text, parameters);
    try {
      // The app may call it later, as when a field loses the focus because the sign-in form shows.
      if (own_session !== session) return undefined;
      return await called_by(run, () => realm.run(values));
    } catch (error) {
      if (error !== signed_out) throw error;
    } finally {
      run.has_ended = true;
      if (realm.broken) drop_broken_engine();
      else if (!realm.reusable && ready.get(key) === realm) retire(key);
    }
  };
  return {
    async check() {
      const { checker } = await load_engine();
      try {
        if (!ready.has(key)) checker.check(parameters, text);
      } finally {
        if (checker.broken) drop_broken_engine();
      }
    },
    run: (...values) => run_as({}, ...values),
    run_as,
  };
}
