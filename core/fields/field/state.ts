import { is_set } from '../../expr/common/is-set';
import { read_json } from '../../expr/common/json';
import { made_once } from '../../expr/common/made-once';
import { shows_value, type_of } from '../../expr/field-types';
import { is_lasting } from '../../offline/saves/lasting-ids';
import { own } from '../../records/by-name';
import type { NewCalculatedValue } from '../../records/holders/calculated-value';
import { is_one2many } from '../../records/record/field-index';
import { fields_read } from '../../records/record/presentation';
import type { Record } from '../../records/record/record';
import { is_object } from '../../session/requests/answers';
import { ask_or_reject, is_anything } from '../../session/requests/reading';
import type { Condition, FieldState, GivenStyle, Style } from '../types';
import type { Field } from './field';

const deepest_container = 20;
export function default_state_attrs(field: Field): FieldState {
  return {
    required: Boolean(field.required),
    readonly: Boolean(field.layout_screen?.readonly || field.readonly),
    invisible: !field.visible,
  };
}

/** Whether the field has a read-only rule of its own. Then a read-only container doesn't lock it. */
export function owns_readonly_state(field: Field): boolean {
  if (field.pyson_readonly_expr) return true;
  const { states } = field;
  if (!states) return false;
  if (typeof states === 'object') return Object.hasOwn(states, 'readonly');
  return made_once(owning_states, states, text => {
    const rules = read_json(text);
    return is_object(rules) && Object.hasOwn(rules, 'readonly');
  });
}
/**
 * Whether the field is read-only on the record whatever its own rules say. In a read-only view, a rule can still let users press
 * a button, for example to start a repair from a list.
 */
export const is_locked = ({ layout_screen, type }: Field, record: Record): boolean =>
  record._readonly || (!!layout_screen?.readonly && shows_value(type));

/** `owns_readonly_state` runs for every drawn cell, so parse each JSON text only once. */
const owning_states = new Map<string, boolean>();

/** Whether the view shows the field and its containers. Rules can't bring back a field that the view leaves out. */
function is_in_view(field: Field, depth = 0): boolean {
  const container = depth < deepest_container ? field.parent_widget : undefined;
  return field.visible && (!container || is_in_view(container, depth + 1));
}

/**
 * Whether the user must enter a value before the record can be saved. False for fields that the user can't edit,
 * because they are hidden, read-only or only displayed by this host: the server fills those. Fields in a folded
 * section count, because the user can unfold it.
 */
export function must_be_filled_in(field: Field, record: Record): boolean {
  const { type, widget, layout_screen } = field;
  const can_edit = layout_screen?.group?.widgets_registry?.can_edit?.(type, widget) ?? true;
  if (!shows_value(type) || !can_edit || !is_in_view(field) || record.awaits(field.name)) return false;
  const list = !layout_screen?.single_record && layout_screen?.field_instance;
  if (list && is_one2many(list) && !list.can_fill_in(field.name)) return false;
  const { required, readonly, invisible } = get_state_attrs(field, record, 0, true);
  return required && !readonly && !invisible;
}

/**
 * A record made offline gets the server's defaults, such as the state of a sale, when it is sent. Until then, a rule that
 * reads nothing else must not lock a field. `read` gives the names of the fields that the rule reads.
 */
function lacks_defaults(record: Record, read: () => readonly string[] | undefined): boolean {
  const is_made_offline = is_lasting(record.id) || (!record.awaits_defaults && record.work.lacks_defaults);
  if (!is_made_offline) return false;
  const comes_later = (name: string) => {
    const field = record.get_field(name);
    return !!field && (field.readonly || !field.visible) && !is_set(record.get_value(name));
  };
  const names = read();
  return !!names?.length && names.every(comes_later);
}

/** The field's state on a record. This runs on every draw, so it must not send requests or change anything. */
export function get_state_attrs(
  field: Field,
  record: Record,
  depth: number,
  as_unfolded = false,
): FieldState {
  if (record.is_scratch) {
    // A read-only field that is not part of the view only displays a result.
    const is_result = !!field.readonly && !record.screen.fields.includes(field);
    return { invisible: false, readonly: is_result, required: false };
  }
  const holder = own(record.state_attrs, field.name)?.get_value();
  const flags: FieldState = holder
    ? {
        invisible: holder.invisible,
        readonly:
          holder.readonly && (field.is_locked(record) || !lacks_defaults(record, () => holder.locked_by)),
        required: holder.required,
      }
    : {
        invisible: !field.visible,
        readonly: Boolean(record._readonly || field.readonly),
        required: Boolean(field.required),
      };

  if (field.pyson_invisible_expr) {
    flags.invisible = field.eval_pyson_state(record, field.pyson_invisible_expr) ?? flags.invisible;
  }
  const rule = field.pyson_readonly_expr;
  if (rule) {
    const readonly = field.eval_pyson_state(record, rule);
    if (readonly !== undefined)
      flags.readonly =
        field.is_locked(record) || (readonly && !lacks_defaults(record, () => fields_read(rule)));
  }
  if (field.pyson_required_expr) {
    flags.required = field.eval_pyson_state(record, field.pyson_required_expr) ?? flags.required;
  }

  const container = depth < deepest_container ? field.parent_widget : undefined;
  let in_hidden = false;
  if (container && container !== field) {
    const outer = get_state_attrs(container, record, depth + 1, as_unfolded);
    const is_folded = !as_unfolded && Boolean((container as { collapsed?: boolean }).collapsed);
    in_hidden = is_folded || outer.invisible;
    if (outer.readonly && !field.owns_readonly_state) flags.readonly = true;
  }

  const context = record._context;
  if (context?.visible_fields && type_of(field.type).shows !== 'nothing') {
    flags.invisible = !context.visible_fields.includes(field.name);
  }
  if (context?.readonly_fields?.includes(field.name)) flags.readonly = true;
  if (in_hidden) flags.invisible = true;
  // The server computes the value, so no rule can make it editable.
  if (field.field_widget) flags.readonly = true;
  if (field.is_unread(record)) Object.assign(flags, { readonly: true, required: false });
  return flags;
}

/** Returns undefined when the expression can't be evaluated. The caller then keeps its current state. */
export function eval_pyson_state(field: Field, record: Record, expression: Condition): boolean | undefined {
  try {
    return Boolean(record.eval_pyson_expr(expression));
  } catch (error) {
    console.warn(`State of field ${field.name} can't be evaluated:`, String(error));
    return undefined;
  }
}

/** The field's state on all records that have been drawn. */
export function state_holders(field: Field) {
  const records: readonly Record[] = field.layout_screen?.data?.records ?? [];
  return records
    .map(record => own(record.made_state_attrs, field.name))
    .filter(holder => holder !== undefined);
}

export function parse_style(name: string, style: GivenStyle | undefined): Style | '' {
  if (!style) return {};
  if (typeof style !== 'string') return style;
  try {
    return JSON.parse(style) || {};
  } catch {
    console.warn('Invalid style on field:', name);
    return '';
  }
}

/** Returns undefined when neither style is set. The field then keeps its current style. */
export function merged_style(predefined: Style | '' | false, custom: Style | '' | false): Style | undefined {
  if (!predefined && !custom) return undefined;
  return custom ? { ...(predefined || {}), ...custom } : predefined || undefined;
}

/** The style that the server computes from other fields' values. Repeated requests are answered from the cache. */
export function get_conditional_style(field: Field, holder: NewCalculatedValue): Promise<unknown> {
  const args = { field: field.id, data: holder.get_dependencies_values() };
  const { connection } = field.layout_screen!;
  return ask_or_reject(connection, '/field/conditional_style', args, is_anything, { cached: true });
}
