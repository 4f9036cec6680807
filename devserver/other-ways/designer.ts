/*
 * Reshapes the answers of the view designer. Null defaults are spread before an answer's own
 * members, so they only fill gaps, and fields and views go through the helpers for descriptions.
 * Some answers to saving and deleting are replaced by a constant, so the client learns nothing
 * from them about what was stored.
 */
import type { Values } from '../http.ts';
import { field_with_nulls, view_with_nulls } from './descriptions.ts';
import type { OtherWay, OtherWays } from './index.ts';

// For the view designer, some servers leave out the id that the client asked for, answer a save with nothing
// but "done", and send null for members that aren't set.

const form_with_nulls = (form: Values | null | undefined) =>
  form && { view_layout: null, ...form, fields: form.fields.map(field_with_nulls) };

/**
 * `without('id')` turns { id: 7, name: 'a' } into { name: 'a' }. The rest pattern makes a copy, so
 * the answer itself keeps the member.
 */
const without = (name: string) => (answer: Values) => {
  const { [name]: _, ...values } = answer;
  return values;
};

/**
 * `form_with_nulls` hands back a missing form as it is, and `??` then makes undefined null, so
 * both outer forms are always sent. A type only has a `form_view` if it came with one.
 */
const contract: OtherWay = ({ types, filter_form, form_view, ...more }) => ({
  ...more,
  types: types?.map((type: Values) => ({
    filter_operators: null,
    subtypes: null,
    ...type,
    ...(type.form_view && { form_view: form_with_nulls(type.form_view) }),
  })),
  filter_form: form_with_nulls(filter_form) ?? null,
  form_view: form_with_nulls(form_view) ?? null,
});

/**
 * Saving an action drops the keys and sends the bare values as a list, whereas saving fields keeps
 * the keys and adds a null `error` to each field without one.
 */
export const designer: OtherWays = {
  'GET /view_handler/editor_definitions': answer =>
    Object.fromEntries(
      Object.entries<Values>(answer).map(([key, definition]) => [key, view_with_nulls(definition)]),
    ),
  'GET /view_handler/view_wizards': answer =>
    answer.map((wizard: Values) => ({ standalone: null, view_edition_wizard: null, ...wizard })),
  'GET /view_handler/field_contract': contract,
  'GET /view_handler/action_contract': contract,
  'GET /view_handler/field/get': without('id'),
  'GET /view_handler/filter/get': without('filter_id'),
  'GET /view_handler/action/get': without('id'),
  'POST /view_handler/field/new_save': answer =>
    Object.fromEntries(
      Object.entries<Values>(answer).map(([key, field]) => [
        key,
        { error: null, ...field_with_nulls(field) },
      ]),
    ),
  'POST /view_handler/field/delete': () => true,
  'POST /view_handler/filter/save': () => true,
  'POST /view_handler/action/save': answer => Object.values(answer),
  'POST /view_handler/action/delete': () => ({ error: null }),
  'GET /view_handler/formula_functions': answer =>
    answer.map(({ name }: Values) => ({ name, signature: null, doc: null })),
  'POST /view_handler/validate_formula': answer => ({
    ...answer,
    errors: null,
    missing_fields: answer.missing_fields.length ? answer.missing_fields : null,
  }),
  'GET /data/:model/fields': answer =>
    Object.fromEntries(
      Object.entries<Values>(answer).map(([name, field]) => [
        name,
        {
          string: null,
          required: null,
          relation: null,
          related_model_string: null,
          selection: null,
          ...field,
        },
      ]),
    ),
};
