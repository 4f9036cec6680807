import { evaluate_date, evaluate_datetime } from './dates';
import {
  bool_truth,
  type Context,
  equal,
  get_member,
  greater,
  is_in,
  is_mapping,
  less,
  look_up,
  type Members,
} from './values';

function all(statements: unknown): unknown {
  let last: unknown = true;
  for (last of Array.isArray(statements) ? statements : []) if (!last) return last;
  return last;
}

function any(statements: unknown): unknown {
  let last: unknown = false;
  for (last of Array.isArray(statements) ? statements : []) if (last) return last;
  return last;
}

export function not_implemented(): never {
  throw new Error('NotImplementedError');
}

/** Evaluates each kind of node. The node's members are already evaluated. */
export const evaluators = new Map<string, (object: Members, context: Context) => unknown>([
  ['PYSON', not_implemented],
  ['Eval', ({ v, d }, context) => look_up(context, v, d)],
  ['Bool', ({ v }) => bool_truth(v)],
  ['Not', ({ v }) => !v],
  ['And', ({ s }) => all(s)],
  ['Or', ({ s }) => any(s)],
  ['Equal', ({ s1, s2 }) => equal(s1, s2)],
  ['Greater', ({ s1, s2, e }) => greater(s1, s2, e)],
  ['Less', ({ s1, s2, e }) => less(s1, s2, e)],
  ['Date', evaluate_date],
  ['DateTime', evaluate_datetime],
  ['Get', ({ v, k, d }) => get_member(v, k, d)],
  ['In', ({ k, v }) => is_in(k, v)],
  ['Contains', ({ k, v }) => is_in(k, v)],
  // Operators that only editors use. Written conditions don't contain them.
  ['IsEmpty', ({ s1 }) => !bool_truth(s1)],
  ['IsNotEmpty', ({ s1 }) => bool_truth(s1)],
  ['NotEqual', ({ s1, s2 }) => !equal(s1, s2)],
  ['GreaterEqual', ({ s1, s2 }) => greater(s1, s2, true)],
  ['LessEqual', ({ s1, s2 }) => less(s1, s2, true)],
  ['NotIn', ({ k, v }) => !is_in(k, v)],
  ['NotContains', ({ k, v }) => !is_in(k, v)],
]);

type Compiled = (context: Context) => unknown;

const constant =
  (value: unknown): Compiled =>
  () =>
    value;

/** Reads names directly from the context, except those that every object inherits, such as "constructor". */
function compile_eval(name: unknown, otherwise: Compiled): Compiled {
  if (typeof name !== 'string' || name in Object.prototype) {
    return context => look_up(context, name, otherwise(context));
  }
  return context => {
    if (!Array.isArray(context)) {
      const value = context[name];
      if (value !== undefined) return value;
    }
    return look_up(context, name, otherwise(context));
  };
}

function compile_equal(s1: unknown, s2: unknown): Compiled {
  const left = compile(s1, true);
  if (typeof s2 === 'string' || typeof s2 === 'number') {
    const kind = typeof s2;
    return context => {
      const value = left(context);
      return value === s2 || (typeof value !== kind && equal(value, s2));
    };
  }
  const right = compile(s2, true);
  return context => equal(left(context), right(context));
}

function compile_statements(statements: unknown, stop_at: boolean, inner: boolean): Compiled {
  const compiled: Compiled[] = (Array.isArray(statements) ? statements : []).map(item =>
    compile(item, inner),
  );
  if (compiled.length === 2) {
    const [first, second] = compiled;
    return context => {
      const value = first(context);
      return !!value === stop_at ? value : second(context);
    };
  }
  return context => {
    let value: unknown = !stop_at;
    for (let at = 0; at < compiled.length; at++) {
      value = compiled[at](context);
      if (!!value === stop_at) return value;
    }
    return value;
  };
}

/** Leaves out members that evaluate to undefined, so that an evaluator treats them as missing. */
function compile_mapping(object: Members, inner: boolean): (context: Context) => Members {
  const members = Object.entries(object).map(([name, value]) => [name, compile(value, inner)] as const);
  return context => {
    const found: [string, unknown][] = [];
    for (const [name, member] of members) {
      const value = member(context);
      if (value !== undefined) found.push([name, value]);
    }
    return Object.fromEntries(found);
  };
}

function compile_object(object: Members, inner: boolean): Compiled {
  const tag = object.__class__;
  const evaluate = typeof tag === 'string' ? evaluators.get(tag) : undefined;
  if (!evaluate) return compile_mapping(object, inner);
  switch (tag) {
    case 'PYSON':
      return not_implemented();
    case 'Eval':
      if (typeof object.v === 'object' && object.v !== null) break;
      return compile_eval(object.v, compile(object.d, inner));
    case 'Equal':
      return compile_equal(object.s1, object.s2);
    case 'And':
    case 'Or':
      if (object.s && !Array.isArray(object.s)) break;
      return compile_statements(object.s, tag === 'Or', inner);
    case 'Bool': {
      const value = compile(object.v, true);
      return context => bool_truth(value(context));
    }
    case 'Not': {
      const value = compile(object.v, true);
      return context => !value(context);
    }
    case 'Greater':
    case 'Less': {
      const [s1, s2, e] = [object.s1, object.s2, object.e].map(item => compile(item, true));
      const compare = tag === 'Less' ? less : greater;
      return context => compare(s1(context), s2(context), e(context));
    }
    case 'In': {
      const [key, value] = [compile(object.k, true), compile(object.v, true)];
      return context => is_in(key(context), value(context));
    }
  }
  const members = compile_mapping(object, inner);
  return context => evaluate(members(context), context);
}

/**
 * Compiles a parsed text to a function of the context. Callers may change a result, so each result gets new lists and
 * mappings. `inner` values never appear in a result and can be shared.
 */
function compile(value: unknown, inner: boolean): Compiled {
  if (is_mapping(value)) return compile_object(value, inner);
  if (!Array.isArray(value)) return constant(value);
  if (inner && value.every(item => typeof item !== 'object' || item === null)) return constant(value);
  const items = value.map(item => compile(item, inner));
  return context => items.map(item => item(context));
}

interface CompiledText {
  evaluate: Compiled;
  /** The names that the text reads from the context. Null when they are known only during evaluation. */
  names: readonly string[] | null;
}

/** Collects the names that a parsed text reads. False when a name is itself computed. */
function collect_names(value: unknown, names: Set<string>): boolean {
  if (typeof value !== 'object' || value === null) return true;
  if (is_mapping(value) && value.__class__ === 'Eval') {
    if (typeof value.v !== 'string') return false;
    names.add(value.v);
    if (value.v.includes('.')) names.add(value.v.split('.', 1)[0]);
  }
  return Object.values(value).every(member => collect_names(member, names));
}

const compiled_texts = new Map<string, CompiledText>();
const most_texts = 5000;

/** Parses and compiles a text once for all rows that use it. Throws the parser's error for invalid JSON. */
function compiled_text(text: string): CompiledText {
  let compiled = compiled_texts.get(text);
  if (!compiled) {
    const parsed = JSON.parse(text);
    const names = new Set<string>();
    const plain = collect_names(parsed, names);
    compiled = { evaluate: compile(parsed, false), names: plain ? [...names] : null };
    if (compiled_texts.size >= most_texts) compiled_texts.clear();
    compiled_texts.set(text, compiled);
  }
  return compiled;
}

export const evaluate_text = (text: string, context: Context): unknown =>
  compiled_text(text).evaluate(context);

/**
 * The names that a condition reads from its context, so that callers prepare only these. Preparing all 60 values of a
 * row costs more than evaluating the condition. Null when the condition may read any name.
 */
export const names_read = (text: string): readonly string[] | null => compiled_text(text).names;
