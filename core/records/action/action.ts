/*
 * An `Action` turns the server's definition into fields with defaults, compiles its scripts once
 * in the constructor, and then mostly forwards work to helper modules. `execute` and
 * `execute_and_wait` both enter the same runner, with different arguments. The `execute...`
 * methods for the single types hand the action and its records to the module that does the work:
 * data changes, server methods, links or files. Screen, selection and processing state belong to
 * the shared `Screen`, so they are read when needed and not copied here. Only the texts, the style
 * of the dialog and the processing state are worked out in the class itself.
 */
import { computed, observable, observableRef } from 'mobx';
import { compile_script, type Script } from '../../expr/scripts';
import type { Domain } from '../../expr/types';
import type { Style } from '../../fields/types';
import type { Screen } from '../../screens/screen/screen';
import type { ScreenCallback, ViewDefinition, ViewId } from '../../screens/types';
import { is_object } from '../../session/requests/answers';
import type { DownloadedFile } from '../../session/types';
import type { Record } from '../record/record';
import { map_new_records, replace_record } from '../record/replacing';
import { SINGLE_RECORD_TYPES } from '../single-record';
import type { ActionDefinition, RecordValues } from '../types';
import * as change_data from './change-data';
import { type ActionExtra, type ExecuteArguments, execute, is_running, plain_run } from './execute';
import * as files from './files';
import * as links from './links';
import * as methods from './server-methods';
import * as steps from './steps';

/** The compiled scripts of an action. One that can't be parsed is removed. */
interface ActionScripts {
  /**
   * Compiled with `records` as its only name, so this script has no `action` to refer to.
   */
  validation?: Script;
  /**
   * Compiled with both `action` and `records`.
   */
  frontend?: Script;
}

/**
 * An action of a screen, as the server describes it: a save, a link, a report, a call of a server method. It keeps no
 * state between runs. If it is still running on the same records, a second press joins that run.
 */
export class Action {
  static readonly script_members = 'all';

  static SINGLE_RECORD_TYPES = SINGLE_RECORD_TYPES;

  readonly screen: Screen;
  @observable accessor id: number | string;
  @observable accessor name: string;
  @observable accessor description: string;
  /**
   * Keeps the description from the definition. `descriptionWithCount` builds on this text, so a
   * count is never appended to one that already has a count.
   */
  @observable accessor original_description: string;
  @observable accessor type: string;
  @observable accessor default: boolean;
  @observable accessor default_save: boolean;
  @observable accessor invisible: boolean;
  @observable accessor show_button: boolean;
  @observable accessor button_color: string;
  @observable accessor button_icon: string;
  @observable accessor floating_button: boolean;
  @observable accessor floating_position: string;
  @observable accessor visible_on_select: boolean;
  group_action: boolean;
  /** Whether the list of a chart's data offers this action. The chart itself hides it. */
  _data_list?: { visible: boolean; button: boolean };

  // The records that it takes, and what it sends of them.
  multiple_records: boolean;
  /**
   * Field names in one string, separated by semicolons. `getKeyFields` splits them.
   */
  key_fields: string;
  custom_path?: string;
  custom_method_op?: string;
  custom_method_args: string[];
  batch_records_field?: number | string;

  // Links.
  target_view?: ViewId;
  target_view_field?: string;
  target_view_definition?: ViewDefinition;
  target_title: string;
  /** The view type of the target, if a screen made this link for its view group. */
  target_type?: string | false;
  /**
   * Null means that the definition doesn't say. `executeLinkAction` treats that like false unless
   * its caller passes a value.
   */
  modal: boolean | null;
  /**
   * False if no style was given or it couldn't be used. A blank text gives an empty style instead,
   * so the two cases stay distinct.
   */
  modal_style: Style | false;
  inline_loading?: boolean;
  include_current_search?: boolean;
  sao_include_current_search: boolean;

  // Reports.
  report_ids?: string;
  report_data: string;
  report_filename: string;
  send_to_queue: boolean;

  workflow_id?: number | string;

  // Before and after the run.
  pre_action?: string;
  /**
   * Taken from the definition, or else from `default_post_action`, which may leave it undefined.
   */
  post_action?: string;
  return_action?: ActionDefinition;
  keep_field_values: string[];
  is_async?: boolean;
  requires_confirmation?: boolean;
  confirmation_message?: string;
  show_success_message?: boolean;
  success_message_type?: string;
  success_message?: string;
  loading_message?: string;

  /** The texts as the server sent them. `scripts` holds what runs. */
  validation_function: string | false;
  custom_frontend_function: string | false;
  /**
   * Observed by reference: only assigning a new object notifies observers. Changing `validation`
   * or `frontend` inside the present object would go unnoticed.
   */
  @observableRef accessor scripts: ActionScripts = {};

  /**
   * The order of the assignments matters. `read_modal_style` needs `screen` and `name` for its
   * warning, and `default_post_action` needs `screen`, `type` and `return_action`. Moved above
   * these, they would work with undefined values.
   */
  constructor(definition: ActionDefinition, screen: Screen) {
    this.screen = screen;
    this.id = definition.id ?? '';
    this.name = definition.name ?? '';
    this.description = definition.description ?? '';
    this.original_description = this.description;
    this.type = definition.type ?? '';
    this.default = definition.default ?? false;
    this.default_save = definition.default_save ?? false;
    this.invisible = definition.invisible ?? false;
    this.show_button = definition.show_button ?? false;
    this.button_color = definition.button_color ?? 'primary';
    this.button_icon = definition.button_icon ?? '';
    this.floating_button = definition.floating_button ?? false;
    this.floating_position = definition.floating_position ?? '';
    this.visible_on_select = definition.visible_on_select ?? false;
    this.group_action = definition.group_action ?? false;

    this.multiple_records = definition.multiple_records ?? false;
    this.key_fields = definition.key_fields ?? '';
    this.custom_path = definition.custom_path;
    this.custom_method_op = definition.custom_method_op;
    this.custom_method_args = definition.custom_method_args ?? [];
    this.batch_records_field = definition.batch_records_field;

    this.target_view = definition.target_view;
    this.target_view_field = definition.target_view_field;
    this.target_view_definition = definition.target_view_definition;
    this.target_title = definition.target_title ?? '';
    this.modal = definition.modal ?? null;
    this.modal_style = this.read_modal_style(definition.modal_style ?? false);
    this.inline_loading = definition.inline_loading;
    this.include_current_search = definition.include_current_search;
    this.sao_include_current_search = definition.sao_include_current_search ?? false;

    this.report_ids = definition.report_ids;
    this.report_data = definition.report_data ?? '';
    this.report_filename = definition.report_filename ?? '';
    this.send_to_queue = definition.send_to_queue ?? false;
    this.workflow_id = definition.workflow;

    this.pre_action = definition.pre_action;
    this.return_action = definition.return_action;
    // With `||`, an empty text counts as not given and gets the default too. `return_action` must
    // be set by now, because the default depends on it.
    this.post_action = definition.post_action || this.default_post_action;
    this.keep_field_values = definition.keep_field_values ?? [];
    this.is_async = definition.is_async;
    this.requires_confirmation = definition.requires_confirmation;
    this.confirmation_message = definition.confirmation_message;
    this.show_success_message = definition.show_success_message;
    this.success_message_type = definition.success_message_type;
    this.success_message = definition.success_message;
    this.loading_message = definition.loading_message;

    // An empty text becomes false here, so that nothing is compiled for it below.
    this.validation_function = definition.validation_function || false;
    this.custom_frontend_function = definition.custom_frontend_function || false;
    this.scripts = {
      validation: this.validation_function
        ? compile_script(this.validation_function, ['records'])
        : undefined,
      frontend: this.custom_frontend_function
        ? compile_script(this.custom_frontend_function, ['action', 'records'])
        : undefined,
    };
  }

  /**
   * A saving action on a single record reloads that record afterwards, unless a return action
   * follows. A return action of type `send_email` doesn't count as one. So `create_update` on a
   * form gives `self_reload`, with a `send_email` return action as well, but with any other return
   * action it gives undefined, as it does on a list.
   */
  private get default_post_action(): string | undefined {
    const goes_on = this.return_action && this.return_action.type !== 'send_email';
    const saves = this.type === 'classmethod' || this.type === 'create_update';
    return saves && !goes_on && this.screen.single_record ? 'self_reload' : undefined;
  }

  /**
   * Accepts a style object, false, or JSON text. A blank text gives `{}`, and `{"width":"50%"}` is
   * parsed into an object. Text that isn't JSON shows a warning and gives false, so a bad style
   * doesn't stop the action from being created. JSON that parses but isn't accepted by `is_object`
   * gives false without a warning.
   */
  private read_modal_style(style: Style | string | false): Style | false {
    if (typeof style !== 'string') return style;
    if (!style.trim()) return {};
    try {
      const read: unknown = JSON.parse(style);
      return is_object(read) && read;
    } catch {
      const message = `The style of the dialog of action "${this.name}" can't be read`;
      this.screen.notifications.addSnack({ message, level: 'warning' });
      return false;
    }
  }

  get rec_name(): string {
    return this.description_getter ? this.description_getter() : this.original_description;
  }
  /**
   * Returns a function, not a text, and only for exports. The arrow function keeps `this` bound,
   * so it can be called on its own, and it counts the selection at the time of the call.
   */
  get description_getter(): (() => string) | false {
    return this.type === 'export_data' && (() => this.descriptionWithCount());
  }
  @computed get keywords(): { [name: string]: unknown } {
    return { _model: this.screen.model };
  }
  /**
   * With the text `Export` and three selected records this gives `Export ( 3 )`. With none
   * selected, or no selection at all, the text stays as it is.
   */
  descriptionWithCount(): string {
    const selected = this.screen.selected_records?.length;
    return selected ? `${this.original_description} ( ${selected} )` : this.original_description;
  }
  /**
   * `id;name` gives `['id', 'name']`. An empty `key_fields` gives `['']` and not an empty array,
   * so the length can't tell whether there are any keys.
   */
  getKeyFields(): string[] {
    return this.key_fields.split(';');
  }

  /** Runs the action. Returns something truthy if it was done. The second argument has no effect. */
  execute(
    records?: Record[] | readonly Record[] | null | false,
    _unused: unknown = false,
    confirmed = false,
    bypass_override = false,
    initialize_callback: ScreenCallback = false,
    parent_ref: unknown = false,
    extra: ActionExtra = [],
    modal?: boolean,
  ): Promise<unknown> {
    // Null and false both become undefined here, so the runner has one value for records that
    // weren't given. An empty array is truthy and is passed on as it is.
    const given: ExecuteArguments = {
      records: records || undefined,
      confirmed,
      bypass_override,
      initialize_callback,
      parent_ref,
      extra,
      modal,
    };
    return execute(this, given);
  }

  /** Waits for the whole run. `execute` ends as soon as the action asks for a confirmation. */
  execute_and_wait(records: readonly Record[], is_quiet = false): Promise<unknown> {
    // `plain_run` comes first in the spread, so that the values after it win.
    return execute(this, { ...plain_run, records, waits: true, is_quiet });
  }

  /** Whether the action is running on the records that a press would take, so that its button can show it. */
  is_running(records?: readonly Record[]): boolean {
    return is_running(this, records);
  }

  /**
   * The default of many methods below. A default parameter applies only to undefined: an empty
   * array passed by a caller stays empty and isn't replaced by the selection.
   */
  private get selected(): readonly Record[] {
    return this.screen.selected_records ?? [];
  }

  // The work of each type.
  executeCreateUpdate(records: readonly Record[]): Promise<Record[] | false> {
    // There is no default to the selection, because an empty array has a meaning of its own: if a
    // list is around the screen, the whole list is saved. The result is false if records were
    // refused, although others may have been stored.
    return change_data.create_update(this, records);
  }
  executeDeleteRecord(records: readonly Record[] = this.selected): Promise<unknown> {
    // Waits for running saves of these records first, as they could create the records again. Rows
    // that were never stored are removed before the server is asked about the others. The result
    // is false if the records were kept, and otherwise an object.
    return change_data.delete_records(this, records);
  }
  executeBatchUpdate(records: readonly Record[] = this.selected): Promise<unknown> {
    return methods.batch_update(this, records);
  }
  executeClassMethod(
    records: readonly Record[] = this.selected,
    options: { custom_path?: string } = {},
  ): Promise<unknown> {
    return methods.class_method(this, records, options);
  }
  executeCustomMethod(records: readonly Record[] = this.selected): Promise<unknown> {
    return methods.custom_method(this, records);
  }
  executeCustomFrontendMethod(action: Action, records: readonly Record[]): Promise<unknown> {
    // Runs the script of the action that is passed in, which need not be this one.
    return steps.run_frontend_script(action, records);
  }
  executeSendMail(records: readonly Record[]): Promise<unknown> {
    return methods.send_mail(this, records);
  }
  executeWorkflow(records: readonly Record[]): Promise<readonly Record[] | false | undefined> {
    // Unlike the methods with a default, this one replaces an empty array by the selection too.
    const chosen = records.length ? records : this.selected;
    // The action must have a `workflow_id`. The `!` only quiets the type checker and checks
    // nothing at run time.
    return this.screen.run_actions_workflow(this.workflow_id!, chosen, { as_set: true });
  }
  executeLinkAction(
    records: readonly Record[] = this.selected,
    initialize_callback: ScreenCallback = false,
    parent_ref: unknown = false,
    extra: Domain = [],
    owner: Screen | false = false,
    modal = !!this.modal,
  ): Promise<Screen | ViewId | false> {
    return links.open_link(this, records, { initialize_callback, parent_ref, extra, owner, modal });
  }
  executeSaoLink(records: readonly Record[] = this.selected, extra: Domain = []) {
    return links.open_external_link(this, records, extra);
  }
  executeExportData(records: readonly Record[] = this.selected): Promise<DownloadedFile | false> {
    return files.export_data(this, records);
  }
  executeReportAction(
    records: readonly Record[] = this.selected,
    options: { return_data?: boolean } = {},
  ): Promise<unknown> {
    return files.print_report(this, records, options);
  }
  loadTargetDefinition(view_id: ViewId): Promise<ViewDefinition | false> {
    return this.screen.connection.ensureRouteDefinition(view_id);
  }
  maybe_update_navigation_session(target_view_id: ViewId, stays = false): void {
    links.maybe_update_navigation_session(this.screen, target_view_id, stays);
  }

  // Before and after the run.
  mapNewRecords(records: readonly Record[], answers: unknown = []): Record[] {
    return map_new_records(this.screen, records, answers);
  }
  /** Like `mapNewRecords`, for one record and its new values. */
  replaceRecord(record: Record, values: RecordValues): Record {
    return replace_record(this.screen, record, values);
  }
  save_active_record(records: readonly Record[]): Promise<unknown> {
    return steps.save_with_screen(this.screen, records);
  }
  validate_records(records: readonly Record[]): boolean {
    return steps.validate_records(records);
  }
  save_parent_record(records: readonly Record[]): Promise<unknown> {
    return steps.save_parent_record(this, records);
  }
  executePreAction(records: readonly Record[]): Promise<unknown> {
    return steps.run_pre_action(this, records);
  }
  execute_custom_validation(records: readonly Record[]): Promise<boolean> {
    return steps.run_validation_script(this, records);
  }
  showSuccessMessage(records?: readonly Record[]): void {
    steps.show_success_message(this, records);
  }
  toogleProcessing(value?: boolean | string): void {
    // Without a value the state is toggled. `??` matters here: an explicit false must switch
    // processing off and not count as missing. The parent screen gets the same state, except from
    // a modal screen.
    const { screen } = this;
    const state = value ?? !screen.processing;
    screen.set_processing(state);
    if (screen.parent && !screen.modal) screen.parent.set_processing(state);
  }
  toogleSingleRecordProcessing(value: boolean | string): void {
    // On a screen with several records, processing is shown only if the action has a loading
    // message. The check is the same for switching on and off, so the two calls stay paired.
    if (!this.screen.single_record && !this.loading_message) return;
    // The loading message takes the place of a truthy value: true with `Printing` passes on
    // `Printing`, and without a message it passes on true. A false or empty value always passes on
    // false, so the message can't keep the processing state on.
    this.toogleProcessing(value ? this.loading_message || value : false);
  }
  self_reload(record: Record): Promise<Record> {
    return steps.self_reload(this.screen, record);
  }
}
