import type { FieldAgentManager } from '../../agents/field-manager';
import type { Clause } from '../../expr/types';
import { Action } from '../../records/action/action';
import { execute_with } from '../../records/action/execute';
import { own } from '../../records/by-name';
import { BinaryValue } from '../../records/holders/binary-value';
import type { Record } from '../../records/record/record';
import { shown_record } from '../../records/record/replacing';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import type { ViewId } from '../../screens/types';
import { remove_screen } from '../../session/open-screens/screen-group';
import { is_object } from '../../session/requests/answers';
import { field_services } from '../services';
import type { FieldDefinition, Maybe, Style, ValueEditorOptions } from '../types';
import type { Field } from './field';

export function get_agent_manager(field: Field, record: Record): FieldAgentManager | false {
  if (!field.operation_mode_agent || !field_services.make_agent_manager) return false;
  const manager = field_services.make_agent_manager(field, record);
  void manager.start_session();
  return manager;
}

/** Merges the definition's editor style into the default size. */
export function editor_style(definition: FieldDefinition, size: Style): Style {
  return { ...size, ...read_settings(definition.value_editor_style) };
}

/** Accepts an object or its JSON text. Invalid text gives no settings. */
export function read_settings<T extends object>(settings: T | string | false | null | undefined): Partial<T> {
  if (typeof settings !== 'string') return settings || {};
  if (!settings.trim()) return {};
  try {
    return JSON.parse(settings) || {};
  } catch {
    console.warn('Invalid settings on a field');
    return {};
  }
}

export function add_value_editor(field: Field, options: ValueEditorOptions) {
  const { record, position, custom_style, strict_set_values = true, anchor_screen } = options;
  const kind = field.value_editor || 'expanded';
  if (kind === 'expanded') {
    (anchor_screen || field.layout_screen)?.add_field_value_editor({
      field,
      component: options.component,
      position,
      custom_style,
      record,
      add_ok_button: options.add_ok_button ?? true,
      add_close_button: options.add_close_button ?? false,
    });
  } else if (kind === 'view') {
    void field.open_edition_view({
      record,
      position,
      custom_style: custom_style || field.default_value_editor_style,
      strict_set_values,
    });
  }
}

/** Opens another view to edit the record's values. Saving there writes them to the record, not to the server. */
export async function open_edition_view(field: Field, options: ValueEditorOptions): Promise<void> {
  const { position, custom_style, strict_set_values = true } = options;
  const source = options.record || field.layout_screen?.active_record;
  if (!source) return;
  const child = await open_link(field, field.value_edition_view, [source]);
  if (!child) return;
  child.set_modal_attrs({ modal_target: 'popup', modal_attrs: { position, custom_style } });

  let filled: Record | undefined;
  child.on_load_data = (screen: Screen) => {
    const edited = screen.active_record;
    // Fill the form once only: later loads must not overwrite what the user has typed.
    if (!edited || edited === filled) return;
    filled = edited;
    fill_in(edited, source);
  };
  if (field.type !== 'formula' && field.is_readonly(source)) {
    child.set_readonly(true);
    return;
  }
  child.on_load_actions = (screen: Screen) => {
    const save = screen.default_save_action;
    if (!save) return;
    screen.set_actions_map({
      [save.name]: ([edited]: Record[]) => {
        take_edits(shown_record(source), edited, strict_set_values);
        remove_screen(screen);
        return true;
      },
    });
  };
}

/**
 * Copies the record's values into the form without marking them as edited. Missing values become null, so that the
 * server's defaults don't fill them.
 */
function fill_in(edited: Record, source: Record) {
  const values = source.get_all_values();
  const names = edited.screen.field_names;
  edited.set_values(
    Object.fromEntries(
      names.flatMap(name => [name, `${name}.`]).map(name => [name, own(values, name) ?? null]),
    ),
  );
  edited._changed = {};
  if (edited.group) edited.group.setChanged(false);
  void edited.extend_values();
}

/** Copies only the edited values back. The form may lack other values of the record, or hold outdated ones. */
function take_edits(source: Record, edited: Record, strict: boolean) {
  const lists = edited.get_changed_childs_records();
  const values = edited.get_values(Object.keys(edited._changed));
  const files: RecordValues = {};
  const others: RecordValues = {};
  for (const name of Object.keys({ ...edited._changed, ...lists })) {
    const is_file = edited.get_value(name) instanceof BinaryValue;
    // Copy a file together with its companion value, which holds the content.
    if (is_file)
      Object.assign(files, { [name]: own(values, name), [`${name}.`]: edited.get_value(`${name}.`) });
    else others[name] = lists[name]?.map(row => row.get_all_values()) ?? own(values, name);
  }
  source.set_values(files);
  if (strict) source.strict_set_values(others);
  else source.set_values(others);
  void source.extend_values(Object.keys(others));
}

/** When a link can't be opened, `execute_with` returns an object with an `error`. */
const is_screen = (answer: unknown): answer is Screen => is_object(answer) && !answer.error;

/** Opens a view in a dialog over the field's screen. Returns false when that fails. */
export async function open_link(
  field: Field,
  target_view: Maybe<ViewId> | undefined,
  records: Record[],
  search: Clause[] = [],
): Promise<Screen | false> {
  const link = new Action(
    {
      id: '',
      name: '',
      type: 'link',
      modal: true,
      inline_loading: true,
      target_view: target_view || undefined,
    },
    field.layout_screen!,
  );
  const opened = await execute_with(link, records, search);
  return is_screen(opened) && opened;
}
