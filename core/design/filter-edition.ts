/*
 * Opens the popups in which the filters of a view are edited, and saves them. Ordinary filters use
 * either a form built from the field contract or the server's form; smart filters have a server
 * form of their own. In all three cases the save action runs through save_once and removes the
 * form only after success, so a failed save leaves the user's input open. The host screen is
 * reloaded after a save so that it shows the stored filters.
 */
import { runInAction } from 'mobx';
import { frozen } from '../expr/common/data';
import { type_of } from '../expr/field-types';
import { related_row } from '../fields/related';
import { SelectionField } from '../fields/selection';
import type { FieldDefinition, RelatedRow } from '../fields/types';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { ModalAttributes, ViewId } from '../screens/types';
import { remove_screen } from '../session/open-screens/screen-group';
import { same_id, succeeded } from '../session/requests/answers';
import { Failure } from '../session/requests/failures';
import {
  build_form,
  forbid_design,
  open_server_form,
  post_record,
  read_stored,
  save_button,
  save_once,
} from './edition-forms';
import type { ScreenEditor } from './screen-editor';

/** Null or undefined for a new filter. */
export type FilterId = number | null | undefined;
/** A click on a button of the host. */
export interface ButtonClick {
  target?: Pick<Element, 'getBoundingClientRect'>;
}

/**
 * Also the place of a smart filter's popup if the click brings no target.
 */
const side_panel: ModalAttributes = frozen({
  position: { left: 0, top: 0 },
  custom_style: { height: '90vh', width: 250, overflow: 'auto' },
});
/** Places the popup below the button that was clicked. */
function below(target: NonNullable<ButtonClick['target']>): ModalAttributes {
  // A button at left 100 and top 40 with a height of 20 puts the popup at left 130 and top 60.
  const { left, top, height } = target.getBoundingClientRect();
  const position = { left: left + 30, top: top + height };
  return { position, custom_style: { width: 400, overflow: 'auto' } };
}
function as_popup(form: Screen, title: string, modal_attrs = side_panel): Screen {
  form.set_title(title);
  form.set_modal_attrs({ modal_target: 'popup', modal_attrs });
  forbid_design(form);
  return form;
}

/** The type that decides which operators a field has. For computed fields that is the type of the result. */
function operator_type(field: RelatedRow): string {
  // A computed field whose underlying type is "date" gets the operators of dates. If that type is
  // missing, the formula's widget decides, and after that "char".
  const computed = type_of(String(field.type)).shows === 'computed';
  return String(computed ? field.underlying_field_type || field.formula_field_widget || 'char' : field.type);
}
/** Fills the form's "filter_operator" with the operators of the chosen field. */
function offer_operators(form: Screen, chosen: unknown): void {
  const operators = form.get_field_by_any_name('filter_operator');
  if (!(operators instanceof SelectionField)) return;
  const field = related_row(chosen);
  // A choice without a type empties the list, so that operators of the field chosen before do not
  // remain.
  operators.set_options(field?.type ? operators.get_filter_operators(operator_type(field)) : []);
}

export function open_filter(editor: ScreenEditor, filter_id: FilterId): Screen | undefined {
  const { screen, config } = editor;
  if (!screen.editable_view) return undefined;
  if (config.field_contract_enabled) return editor.openContractFilterScreen(filter_id);
  const definition = config.get_definition?.('new_field');
  if (!definition) return undefined;
  const host = editor.main_screen;
  const form = open_server_form({
    definition,
    key: `filter_${filter_id ?? 'new'}`,
    host,
    search: filter_id ? [['filter_id', '=', filter_id]] : [],
    ready: form => {
      const record = form.active_record;
      // The id -1 marks a filter that is not stored yet.
      record && record.set_values({ is_filter: true, filter_id: filter_id ?? -1 }, false, true);
      form.get_field_by_any_name(host.type === 'board' ? 'filter_field' : 'template')?.set_visible(false);
      // A stored filter opens with its field already chosen, so its operators have to be offered
      // here without waiting for a change.
      const chosen = record && related_row(record.get_value('filter_field.'));
      if (chosen && chosen.type) offer_operators(form, chosen);
    },
  });
  if (!form) return undefined;
  form.set_actions_map({
    save: (records: Record[]) =>
      save_once(form, async () => {
        const saved = await editor.reloadScreen(records, form, host, { reload_fields: true });
        if (saved) remove_screen(form);
        return saved;
      }),
  });
  return as_popup(form, 'Filter');
}

function filter_inputs(editor: ScreenEditor, fields: FieldDefinition[], view_id: ViewId): FieldDefinition[] {
  // On a board the filter has no field to choose, so that input is left out.
  if (editor.main_screen.type === 'board') return fields.filter(({ name }) => name !== 'filter_field');
  // Limits the choice to searchable fields of the edited view. For view 11 the domain is
  // [["view","=",11],["searchable","=",1]].
  const searchable = JSON.stringify([
    ['view', '=', view_id],
    ['searchable', '=', 1],
  ]);
  // The input is copied, because the description belongs to the editor's configuration and is used
  // again for the next filter.
  return fields.map(input => (input.name === 'filter_field' ? { ...input, domain: searchable } : input));
}

export function open_contract_filter(editor: ScreenEditor, filter_id: FilterId): Screen | undefined {
  const description = editor.config.field_contract?.filter_form;
  if (!description?.fields) {
    console.warn('There is no form for filters');
    return undefined;
  }
  // Read once, so that the inputs and the later save refer to the same view even if the editor has
  // moved on to another.
  const view_id = editor._editedViewId;
  const form = build_form({
    id: `contract_filter_edit_${filter_id ?? 'new'}`,
    model: 'portal.view.field',
    title: 'Filter',
    host: editor.main_screen,
    description,
    inputs: filter_inputs(editor, description.fields, view_id),
    actions: [save_button],
    prepare: form => {
      // Choosing another field replaces the operators. The ready callback below does the same for
      // the field that a stored filter already has.
      const input = form.get_field_by_any_name('filter_field');
      if (input) input.on_change = ({ value }) => offer_operators(form, value);
    },
    // A new filter needs no request; its record starts with the id -1 alone.
    read: async () => (filter_id ? read_stored(editor, 'filter', filter_id, 'filter_id') : { filter_id: -1 }),
    ready: (form, record) => offer_operators(form, record.get_value('filter_field.')),
    unreadable: remove_screen,
  });
  if (!form) return undefined;
  form.set_actions_map({
    save: async () => {
      const saved = await editor.saveContractFilter(form, view_id);
      if (saved) remove_screen(form);
      return saved;
    },
  });
  return as_popup(form, 'Filter');
}

/**
 * Resolves to true only after the filter is stored and the screen has been reloaded. The caller
 * closes the form on that answer.
 */
export async function save_contract_filter(
  editor: ScreenEditor,
  form: Screen,
  view_id: ViewId,
): Promise<boolean> {
  const record = form.active_record;
  if (!record) return false;
  const screen = editor.main_screen;
  return save_once(form, async () => {
    const chosen = record.get_value('filter_field');
    // An empty or zero filter_id is sent as -1, the key of a new filter. known gives the ids that
    // the screen has already, and look gives the filters now on the server, marked by whether they
    // use the chosen field.
    const saved = await post_record(screen, record, {
      path: '/view_handler/filter/save',
      view_id,
      key: Number(record.get_value('filter_id')) || -1,
      id_name: 'filter_id',
      known: () => screen.default_filters.map(({ filter_id }) => filter_id),
      look: async () => {
        const view = await screen.loadDefinition().catch(() => false as const);
        // A failed load is reported as a failure. An empty list would claim that the server has no
        // filters.
        if (!view) return new Failure('unreadable');
        const filters = view.default_filters ?? [];
        return filters.map(({ filter_id, field }) => ({ id: filter_id, is_same: same_id(field, chosen) }));
      },
    });
    if (saved instanceof Failure) return false;
    // The cached fields are bypassed, since they date from before the save.
    await screen.reinitialize({ bypassFieldsCache: true });
    return true;
  });
}

/**
 * Smart filters are looked up by their own id, whereas the other forms search by filter_id.
 */
export function open_smart_filter(editor: ScreenEditor, filter_id: FilterId, event?: ButtonClick): void {
  const definition = editor.config.get_definition?.('new_smart_filter');
  if (!definition) return;
  const host = editor.main_screen;
  const form = open_server_form({
    definition,
    key: String(filter_id ?? 'new'),
    host,
    search: filter_id ? [['id', '=', filter_id]] : [],
  });
  if (!form) return;
  as_popup(form, 'Smart Filter', event?.target ? below(event.target) : side_panel);
  // The link needs both parts: the id as its value and, under "view.", the row with the text to
  // show.
  const own_view = { view: host.id, 'view.': { id: host.id, rec_name: host.title } };
  // Runs on every load of the form, so a reloaded record gets the view again. The record is
  // observable, hence the MobX action.
  form.on_load_data = ({ active_record }) => {
    if (active_record) runInAction(() => active_record.store(own_view));
  };
  form.set_actions_map({
    save: ([record]: Record[]) =>
      save_once(form, async () => {
        // Set once more right before saving, so the filter belongs to the host whatever happened
        // to the input in the form.
        record.set_value('view', host.id);
        if (!succeeded(await record.save())) return false;
        // The form goes first and the host reloads afterwards; a refused save has already returned
        // above and keeps the form open.
        remove_screen(form);
        await host.reinitialize();
        return true;
      }),
  });
}
