/*
 * Holds the state behind a formula editor and derives completions, errors, dependencies and test
 * results from the current text. An edit replaces the text, loads the fields of related models
 * named in dotted paths, and restarts two timers: one for a server check, one for a test
 * evaluation. Errors come from local token rules until a server answer for exactly the current
 * text exists, and then from that answer. Dependencies are followed through computed fields down
 * to plain input fields, whose values in a scratch record become the inputs of the test. Nothing
 * is tested until a host has asked for that record. Names are compared without regard to case
 * almost throughout.
 */
import { action, computed, observable, observableRef, runInAction } from 'mobx';
import { type_of } from '../../expr/field-types';
import { createField } from '../../fields/create-field';
import type { Field } from '../../fields/field/field';
import type { FormulaField, FunctionClassMethod } from '../../fields/formula';
import type { LookUpField } from '../../fields/lookup';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import type { ViewId } from '../../screens/types';
import type { Connection } from '../../session/connection/connection';
import { is_object } from '../../session/requests/answers';
import { Failure, is_lost } from '../../session/requests/failures';
import { latest_only } from '../../session/requests/latest';
import { ask, is_text, list_of, object_with, type Shape } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { type Owner, this_session } from '../../session/session-owner';
import { type DesignedScreen, resolveEditedScreen } from '../edited-screen';
import { scratch_record } from '../scratch-record';
import {
  enclosing_call,
  type FormulaToken,
  type FunctionCall,
  parenBalance,
  scanTokens,
} from './formula-text';
import { load_model_fields, type ModelField, type ModelFields } from './model-browser';

/** How long to wait after the last key press, in ms. */
const check_delay = 350;
const test_delay = 300;

/** A lost answer needs no message: these requests change nothing, and the next edit sends them again. */
const silent_if_lost = { if_lost: 'caller' } as const;

/**
 * The result and the steps are stored in the same record as the sample inputs, so they need names
 * of their own. A computed field "total" gets its step under "__chain__total", which leaves the
 * value of "total" itself alone.
 */
const result_name = '__formula_result__';
const chain_name = (name: string) => `__chain__${name}`;
const is_computed = (field: Field): field is FormulaField | LookUpField | FunctionClassMethod =>
  type_of(field.type).shows === 'computed';
/**
 * Fields of these types go to the skipped list when dependencies are expanded, so the test sends
 * no value for them.
 */
const types_without_input = ['one2many', 'binary', 'attachment'];
/**
 * Compared in upper case, so "true" and "True" are accepted as well.
 */
const keywords = ['TRUE', 'FALSE', 'NULL'];

interface FieldEntry {
  name: string;
  label: string;
  type: string;
}
interface FormulaFunction {
  name: string;
  signature?: string | null;
  doc?: string | null;
}
export interface FormulaDiagnostic {
  from: number;
  to: number;
  severity: 'error';
  message: string;
}
export interface FormulaCompletion {
  label: string;
  kind: 'field' | 'function';
  detail: string;
  info?: string;
  signature?: string | null;
  doc?: string | null;
}
/**
 * Checks only `name`. The signature and the doc are taken as they come, and readers replace a
 * missing one by null.
 */
const is_functions = list_of(object_with<FormulaFunction>({ name: is_text }));

interface CheckAnswer {
  valid: boolean;
  error?: string | null;
  errors?: string[];
  dependencies?: string[];
  missing_fields?: string[];
}
/**
 * Only `valid` is checked. Every other member is optional, so the code that reads an answer has to
 * cope with its absence.
 */
const is_check = (answer: unknown): answer is CheckAnswer =>
  is_object(answer) && typeof answer.valid === 'boolean';

interface TestAnswer {
  value?: unknown;
  error?: string | null;
  /** Results of the computed fields that the formula builds on, by name. */
  intermediate?: { [name: string]: unknown };
}
/** An `error` member is the formula's result, not a failed request. */
const is_result: Shape<TestAnswer> = (answer): answer is TestAnswer => is_object(answer);

/** Null if the path doesn't lead to a related model. */
type RelatedFields = ModelFields | null;

interface FormulaEditorOptions {
  screen?: DesignedScreen | null;
  value?: string | null;
  view_id?: ViewId | null;
  connection?: Connection | null;
}

const lower = (text: string) => text.toLowerCase();
/**
 * The relation is an object keyed by the exact field name, so finding "Party" under "party" takes
 * a search through the entries.
 */
const find_field = (fields: ModelFields, name: string): ModelField | undefined =>
  Object.entries(fields).find(([each]) => lower(each) === lower(name))?.[1];

/** Ranks a completion: 0 if a text begins with `prefix`, 1 if one contains it, else Infinity. */
function rank(prefix: string, ...texts: (string | undefined)[]): number {
  // An empty prefix is found at position 0 in every text, but ranks 1 through the test of
  // `wanted`. All candidates then tie and are sorted by label alone. With the prefix "to", "total"
  // ranks 0, "subtotal" ranks 1 and "qty" ranks Infinity.
  const wanted = lower(prefix);
  const ranks = texts.filter(Boolean).map(text => {
    const at = lower(text!).indexOf(wanted);
    return at < 0 ? Number.POSITIVE_INFINITY : wanted && at === 0 ? 0 : 1;
  });
  return Math.min(Number.POSITIVE_INFINITY, ...ranks);
}

/**
 * Drops the candidates of rank Infinity before sorting. They have to go first: Infinity minus
 * Infinity is NaN, which is no usable order for two candidates.
 */
function ranked(candidates: [rank: number, completion: FormulaCompletion][]): FormulaCompletion[] {
  return candidates
    .filter(([place]) => Number.isFinite(place))
    .sort(([a, one], [b, other]) => a - b || one.label.localeCompare(other.label))
    .map(([, completion]) => completion);
}

/**
 * The detail shows what the name doesn't tell: the label if it differs from the name, otherwise
 * the type, or "field" if there is no type.
 */
const field_completion = (name: string, label: string, type?: string): FormulaCompletion => ({
  label: name,
  kind: 'field',
  detail: label === name ? type || 'field' : label,
  info: label,
});

/** The editor of a formula: completions, errors, the fields that it depends on, and a test with sample values. */
export class FormulaEditorModel {
  readonly screen: Screen | null;
  readonly connection: Connection | null;
  readonly view_id: ViewId | null;
  /**
   * Null without a connection. Checks and tests then send nothing, and only the local errors
   * remain.
   */
  private readonly session: Owner | null;
  @observable accessor expression: string;
  @observableRef accessor available_fields: readonly FieldEntry[];
  @observableRef accessor functions: readonly FormulaFunction[] = [];
  @observable accessor functions_loaded = false;
  /**
   * Keeps the text that was checked together with the answer, since the user may have typed on in
   * the meantime.
   */
  @observableRef accessor backend_result: (CheckAnswer & { expression: string }) | null = null;
  @observable accessor validating = false;
  /** Counts up when `diagnostics` may have changed without an edit of the text, so that hosts check again. */
  @observable accessor lint_token = 0;
  @observable accessor underlying_type = 'float';
  @observableRef accessor digits: unknown = null;
  @observableRef accessor test_value: unknown = null;
  @observable accessor test_error: string | null = null;
  @observable accessor test_evaluating = false;
  /** The fields of related models, by path in lower case. */
  private readonly related = observable.map<string, RelatedFields>(undefined, { deep: false });
  /**
   * The promises of the loads, including finished ones, so that a path is requested once.
   * `related` holds the loaded results for code that can't wait, such as the computed errors.
   */
  private readonly related_loads = new Map<string, Promise<RelatedFields | Failure>>();
  /**
   * Checks and tests count separately, so that starting a test doesn't make a running check
   * outdated.
   */
  private readonly checks = latest_only();
  private readonly tests = latest_only();
  private check_timer?: ReturnType<typeof setTimeout>;
  private test_timer?: ReturnType<typeof setTimeout>;
  private test_record?: Record;
  private readonly shown_fields = new Map<string, Field>();

  constructor({ screen, value, view_id, connection }: FormulaEditorOptions = {}) {
    this.screen = resolveEditedScreen(screen);
    this.connection = connection ?? this.screen?.connection ?? null;
    this.session = this.connection && this_session(this.connection);
    this.view_id = view_id ?? this.screen?.view?.id ?? null;
    this.expression = value || '';
    const fields = this.screen?.fields ?? [];
    this.available_fields = fields
      .filter(({ name }) => name)
      .map(({ name, description, type }) => ({ name, label: description || name, type }));
    // Not awaited: the editor is usable at once, and the functions arrive later. The related
    // fields need `expression` and `connection`, so this comes after both are set.
    void this.load_functions();
    this.load_related();
  }

  // The text

  @action setExpression(text: string | null) {
    // Both timers start again with each edit, so a burst of typing leads to one test 300 ms and
    // one check 350 ms after the last edit. An accepted check then schedules another test.
    this.expression = text ?? '';
    this.load_related();
    clearTimeout(this.check_timer);
    this.check_timer = setTimeout(() => void this.validate(), check_delay);
    this.test_soon();
  }
  flushValidation() {
    // Without this, the check that is still waiting would run a second time for the same text.
    clearTimeout(this.check_timer);
    void this.validate();
  }
  private test_soon() {
    clearTimeout(this.test_timer);
    this.test_timer = setTimeout(() => void this.evaluateTest(), test_delay);
  }
  dispose() {
    clearTimeout(this.check_timer);
    clearTimeout(this.test_timer);
  }

  // Fields and functions

  private get_entry(name: string): FieldEntry | undefined {
    // If several entries share a name, the last one counts.
    return this.available_fields.findLast(field => lower(field.name) === lower(name));
  }
  hasField(name: string): boolean {
    return !!this.get_entry(name);
  }
  hasFunction(name: string): boolean {
    return this.functions.some(each => lower(each.name) === lower(name));
  }
  getFunctionInfo(name: string): FormulaFunction | null {
    const found = name && this.functions.find(each => lower(each.name) === lower(name));
    return found ? { name: found.name, signature: found.signature ?? null, doc: found.doc ?? null } : null;
  }
  enclosingFunctionCall(cursor?: number, text = this.expression): FunctionCall | null {
    return enclosing_call(text, cursor);
  }
  async load_functions(): Promise<void> {
    if (!this.connection) return;
    const path = '/view_handler/formula_functions';
    const functions = await ask(this.connection, path, {}, is_functions, { cached: true });
    // Keep `functions_loaded` false: with an empty list every function would count as unknown.
    if (functions instanceof Failure) return;
    runInAction(() => {
      this.functions = functions;
      this.functions_loaded = true;
      this.lint_token++;
    });
  }

  // Fields of related records

  async ensureRelatedFields(path: readonly string[]): Promise<ModelFields | null> {
    const fields = await this.read_related(path);
    return fields instanceof Failure ? null : fields;
  }
  /** Loads each path once. A failed load is tried again by the next call. */
  private read_related(path: readonly string[]): Promise<RelatedFields | Failure> {
    // Resolves to null without storing anything, as there is no model to start from.
    if (!path.length || !this.connection || !this.screen) return Promise.resolve(null);
    const key = lower(path.join('.'));
    let load = this.related_loads.get(key);
    if (!load) {
      load = this.load_fields_of(path);
      // Stored before the answer arrives, so that calls during the load share one request. This
      // matters because each edit asks for the paths in the text again. A null result also stays
      // stored; only a failure is removed.
      this.related_loads.set(key, load);
      void load.then(
        action(fields => {
          if (fields instanceof Failure) {
            this.related_loads.delete(key);
            return;
          }
          this.related.set(key, fields);
          this.lint_token++;
        }),
      );
    }
    return load;
  }
  /**
   * Works its way down from the screen's own fields. For ["party", "address"], it first reads the
   * fields of "party", finds the relation of "address" among them, and loads the fields of that
   * model.
   */
  private async load_fields_of(path: readonly string[]): Promise<RelatedFields | Failure> {
    const last = path.at(-1)!;
    let model: string | null | undefined;
    if (path.length === 1) {
      const field = this.screen?.fields.find(each => lower(each.name) === lower(last));
      model = field?.attributes.target_model || null;
    } else {
      const before = await this.read_related(path.slice(0, -1));
      // Passing the failure on, rather than null, lets the longer path be removed from the stored
      // loads too, so that it can be tried again.
      if (before instanceof Failure) return before;
      model = before && find_field(before, last)?.relation;
    }
    return model ? load_model_fields(this.connection!, model) : null;
  }
  /**
   * The last segment is a field of the model that the others lead to, so "party.address.city"
   * needs the path "party.address". Loading that path loads "party" on the way, which gives the
   * token check each level it looks up.
   */
  private load_related() {
    for (const { segments } of scanTokens(this.expression))
      if (segments.length > 1) void this.ensureRelatedFields(segments.slice(0, -1));
  }

  // Completions

  getCompletions(prefix: string): FormulaCompletion[] {
    return ranked([
      ...this.available_fields.map(({ name, label, type }): [number, FormulaCompletion] => [
        rank(prefix, name, label),
        field_completion(name, label, type),
      ]),
      ...this.functions.map(({ name, signature = null, doc = null }): [number, FormulaCompletion] => [
        rank(prefix, name),
        { label: name, kind: 'function', detail: 'ƒ', signature, doc },
      ]),
    ]);
  }
  async getRelatedCompletions(path: readonly string[], prefix: string): Promise<FormulaCompletion[]> {
    // A path that leads to no model, or whose load failed, gives an empty list.
    const fields = (await this.ensureRelatedFields(path)) ?? {};
    return ranked(
      Object.entries(fields).map(([name, { string, type }]) => [
        rank(prefix, name, string),
        field_completion(name, string || name, type),
      ]),
    );
  }

  // Errors in the formula

  private over(from: number, to: number, message: string): FormulaDiagnostic {
    return { from, to, severity: 'error', message };
  }
  private over_all(message: string): FormulaDiagnostic {
    // The length of at least 1 keeps the range from being empty when there is no text.
    return this.over(0, this.expression.length || 1, message);
  }
  private token_problem({ text, segments, isFunction }: FormulaToken): string | undefined {
    // Until the functions are loaded, an unknown name can't be told from a known one, so it is not
    // reported.
    if (isFunction)
      return this.functions_loaded && !this.hasFunction(text) ? `Unknown function "${text}".` : undefined;
    const unknown = (name: string) => `Field "${name}" does not exist on this model.`;
    if (segments.length === 1) {
      // A function's name without "(" also passes here.
      const known = keywords.includes(text.toUpperCase()) || this.hasFunction(text) || this.hasField(text);
      return known ? undefined : unknown(text);
    }
    if (!this.hasField(segments[0])) return unknown(segments[0]);
    // Checks each segment against the fields of the path before it. In "party.address.city",
    // "address" is looked up in "party", then "city" in "party.address". A path that is not loaded
    // yet, or leads to no model, ends the check without an error; once loaded, the observable map
    // causes a new computation.
    for (let at = 1; at < segments.length; at++) {
      const fields = this.related.get(lower(segments.slice(0, at).join('.')));
      if (!fields) return;
      if (!find_field(fields, segments[at]))
        return `Field "${segments.slice(0, at + 1).join('.')}" does not exist.`;
    }
  }
  /** Errors that are found without the server. */
  @computed get clientDiagnostics(): FormulaDiagnostic[] {
    if (!this.expression.trim()) return [];
    const balance = parenBalance(this.expression);
    const problem = balance > 0 ? 'a "(" is not closed.' : 'an extra ")".';
    const unbalanced = balance ? [this.over_all(`Unbalanced parentheses — ${problem}`)] : [];
    const of_tokens = scanTokens(this.expression).flatMap(token => {
      const message = this.token_problem(token);
      return message ? this.over(token.from, token.to, message) : [];
    });
    return [...unbalanced, ...of_tokens];
  }
  /** Whether the server's last check was for the current text. */
  @computed get _backendFresh(): boolean {
    // Compares texts, so an edit needs no reset of the result: it stops counting at once, and
    // counts again if the user returns to the checked text.
    return !!this.backend_result && this.backend_result.expression === this.expression;
  }
  @computed get diagnostics(): FormulaDiagnostic[] {
    const { backend_result: result, clientDiagnostics } = this;
    if (!result || !this._backendFresh) return clientDiagnostics;
    // A server answer for this text overrules the local errors, even if there are some.
    if (result.valid) return [];
    const missing = (result.missing_fields ?? []).map(lower);
    // Prefers marks on the missing names themselves. If none of them occurs as a whole token, the
    // server's message covers the whole text, then the local errors are used, and last a general
    // message, so an invalid formula is never without an error.
    const named = scanTokens(this.expression)
      .filter(token => !token.isFunction && missing.includes(lower(token.text)))
      .map(({ from, to, text }) => this.over(from, to, `Field "${text}" does not exist on this model.`));
    if (named.length) return named;
    const said = result.error || result.errors?.[0];
    if (said) return [this.over_all(said)];
    return clientDiagnostics.length ? clientDiagnostics : [this.over_all('This formula is not valid.')];
  }
  @computed get isValid(): boolean {
    return !this.diagnostics.length;
  }
  /** Has the server check the formula. If the request fails, the former result stays. */
  async validate(): Promise<void> {
    const { expression, session, view_id } = this;
    // Taken before the early returns, so that clearing the text also makes the answer to an
    // earlier check outdated.
    const is_latest = this.checks();
    if (!expression) {
      this.take_check({
        expression,
        valid: true,
        error: null,
        errors: [],
        dependencies: [],
        missing_fields: [],
      });
      // An earlier check that is still running will find itself outdated and leave this flag
      // alone, so it is reset here.
      this.validating = false;
      return;
    }
    if (!session) return;
    this.validating = true;
    // Without a view, the server is given the field names to check against.
    const scope =
      view_id === null ? { available_fields: this.available_fields.map(({ name }) => name) } : { view_id };
    const path = '/view_handler/validate_formula';
    const answer = await write(session, 'POST', path, { expression, ...scope }, is_check, silent_if_lost);
    if (!is_latest()) return;
    this.validating = false;
    if (answer instanceof Failure) return;
    this.take_check({ expression, ...answer });
    this.test_soon();
  }
  @action private take_check(result: CheckAnswer & { expression: string }) {
    this.backend_result = result;
    this.lint_token++;
  }

  // What the formula depends on

  /** The names of the fields in the formula, in the order in which they appear there. */
  @computed get dependencies(): string[] {
    // An empty list from the server is accepted as it is. Only a missing list or an outdated
    // answer leads to the names in the text, where unknown names and keywords drop out.
    const told = this._backendFresh && this.backend_result?.dependencies;
    const names = scanTokens(this.expression)
      .filter(token => !token.isFunction)
      .map(({ segments }) => segments[0]);
    const known = told || names.flatMap(name => this.get_entry(name)?.name ?? []);
    const order = names.map(lower);
    // Names that the text doesn't contain go to the end. For "qty * price" and the server's list
    // ["price", "qty"], the places are 1 and 0, which gives ["qty", "price"].
    const place = (name: string) => {
      const at = order.indexOf(lower(name));
      return at < 0 ? order.length : at;
    };
    // Keeps the first spelling of a name. The filter also makes a new array, so sorting doesn't
    // change the server's answer.
    const unique = known.filter((name, at) => known.findIndex(each => lower(each) === lower(name)) === at);
    return unique.sort((a, b) => place(a) - place(b));
  }
  /**
   * Follows computed fields to the fields that they depend on. In `chain`, a computed field precedes those it depends
   * on.
   */
  @computed private get expansion() {
    const chain: Field[] = [];
    const skipped: Field[] = [];
    const leaves: Field[] = [];
    const seen = new Set<string>();
    const walk = (name: string) => {
      const field = this.screen?.get_field_by_name(name);
      if (!field || seen.has(lower(name))) return;
      // Marked before going deeper, so that computed fields that refer to each other don't recurse
      // forever, and a field reached twice is listed once.
      seen.add(lower(name));
      if (types_without_input.includes(field.type)) skipped.push(field);
      else if (!is_computed(field)) leaves.push(field);
      else {
        chain.push(field);
        field.formula_dependencies.forEach(walk);
      }
    };
    this.dependencies.forEach(walk);
    return { chain, skipped, leaves };
  }
  get leafDependencyFields(): Field[] {
    return this.expansion.leaves;
  }
  get chainFields(): Field[] {
    return this.expansion.chain;
  }
  get skippedLeafFields(): Field[] {
    return this.expansion.skipped;
  }

  // The test

  getTestRecord(): Record | null {
    // Created at the first call and then kept, so the sample values survive later edits of the
    // formula.
    if (this.screen) this.test_record ??= scratch_record(this.screen, () => this.test_soon());
    return this.test_record ?? null;
  }
  @action setUnderlying(type: string, digits: unknown = null) {
    const wanted = type || 'float';
    // `digits` is compared by identity, so an equal but new array counts as a change and starts a
    // test.
    if (wanted === this.underlying_type && digits === this.digits) return;
    this.underlying_type = wanted;
    this.digits = digits;
    this.test_soon();
  }
  private shown_field(name: string, description: string, type: string): Field {
    // One field object per name and type, so that repeated calls return the same one. The
    // description is not part of the key: the first one given stays.
    const key = `${name} ${type}`;
    let field = this.shown_fields.get(key);
    if (!field) {
      const definition = { id: name, name, description, readonly: true, visible: true };
      try {
        field = createField({ ...definition, type }, this.screen ?? undefined);
      } catch {
        // A type that can't be created is shown as text. The field is stored under the type asked
        // for, so creation isn't attempted again.
        field = createField({ ...definition, type: 'char' }, this.screen ?? undefined);
      }
      this.shown_fields.set(key, field);
    }
    return field;
  }
  getResultField(): Field {
    return this.shown_field(result_name, 'Result', this.underlying_type || 'float');
  }
  getChainDisplayField(field: Field): Field {
    const type = is_computed(field) ? field.formula_field_widget : 'float';
    return this.shown_field(chain_name(field.name), field.description || field.name, type);
  }
  async evaluateTest(): Promise<void> {
    // The chain is read before the request, so the steps are stored under the fields that this
    // test was sent for, even if the formula changes while it runs.
    const { session, expression, test_record: record, chainFields: chain, digits, view_id } = this;
    const is_latest = this.tests();
    // Clears the former result. The count was raised just before, so a test that is still running
    // can't bring it back.
    if (!session || !expression || !record) return this.take_test(undefined, chain);
    const inputs: { [name: string]: unknown } = {};
    for (const { name } of this.leafDependencyFields) {
      const value = record.get_value(name);
      // Undefined values are left out of the inputs. An object that has an id, such as a related
      // record, is sent as that id.
      if (value !== undefined) inputs[name] = is_object(value) ? (value.id ?? value) : value;
    }
    this.test_evaluating = true;
    const body = {
      expression,
      inputs,
      underlying_field_type: this.underlying_type || 'float',
      ...(digits !== null && { digits }),
      ...(view_id !== null && { view_id }),
    };
    const path = '/view_handler/evaluate_formula';
    const answer = await write(session, 'POST', path, body, is_result, silent_if_lost);
    if (!is_latest()) return;
    this.test_evaluating = false;
    // If the answer was lost, keep the former result.
    if (!is_lost(answer)) this.take_test(answer instanceof Failure ? undefined : answer, chain);
  }
  @action private take_test(answer: TestAnswer | undefined, chain: readonly Field[]) {
    this.test_evaluating = false;
    this.test_value = answer?.value ?? null;
    this.test_error = answer?.error ?? null;
    // Steps are matched without regard to case. A field of the chain without a step is stored as
    // an empty text, which also removes the value of the former test.
    const steps = Object.entries(answer?.intermediate ?? {});
    const step = (name: string) => steps.find(([each]) => lower(each) === lower(name))?.[1] ?? '';
    this.test_record?.store({
      [result_name]: answer?.value ?? '',
      ...Object.fromEntries(chain.map(({ name }) => [chain_name(name), step(name)])),
    });
  }
}
