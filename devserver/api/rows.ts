import { files, type Row, shapes, to_many } from '../db/model.ts';
import type { Values } from '../http.ts';
import type { View } from '../views/build.ts';
import type { World } from '../world.ts';

/** A linked record as clients read it: its id and name, its colour or file name, and the fields in `more`. */
export function companion({ db }: World, name: string, id: unknown, more: string[] = []): Values | null {
  const row = db.get(name, id);
  if (!row) return null;
  const extra = more.map(field => [field, db.value(name, row, field)]);
  const { color, filename } = row;
  return {
    id: row.id,
    rec_name: db.rec_name(name, row),
    ...(color ? { color } : {}),
    ...(filename ? { filename } : {}),
    ...Object.fromEntries(extra),
  };
}

/** Names of the further fields that a relation shows of its linked records. */
export const read_fields = (field: Values) =>
  `${field.read_fields ?? ''};${field.rec_name_field ?? ''}`.split(/[;,]/).filter(Boolean);

/** The linked record of a reference, which is stored as "model,id". */
function referenced(world: World, text: unknown): Values | null {
  const [model = '', id] = String(text ?? '').split(',');
  const found = companion(world, model, id);
  return found && { ...found, model, model_string: world.db.model(model)?.label };
}

/** The value of one field as clients read it. For a relation, "name." holds the linked record. */
export function wire(world: World, model: string, row: Values, name: string): Values {
  const field = world.db.model(model)?.fields[name];
  const value = world.db.value(model, row, name) ?? null;
  if (!field) return { [name]: value };
  if (field.type === 'reference') return { [name]: value, [`${name}.`]: referenced(world, value) };
  if (field.type === 'multi_reference') {
    const list = Array.isArray(value) ? value : [];
    return { [name]: value, [`${name}.`]: list.map(item => referenced(world, item)).filter(Boolean) };
  }
  if (field.type === 'attachment')
    return { [name]: value, [`${name}.`]: companion(world, 'attachment', value) };
  if (field.type === 'binary') return { [name]: value ? ((value as Values).name ?? true) : null };
  if (!field.target || field.back) return { [name]: value };
  const more = read_fields(field);
  if (field.value_field) {
    const holder = world.db.all(field.target).find(each => each[field.value_field] === value);
    return { [name]: value, [`${name}.`]: companion(world, field.target, holder?.id, more) };
  }
  const shown = Array.isArray(value)
    ? value.map(id => companion(world, field.target!, id, more)).filter(Boolean)
    : companion(world, field.target, value, more);
  return { [name]: value, [`${name}.`]: shown };
}

/** A record as a view reads it: the values of all its fields, the record's style and its status. */
export function present(world: World, view: View | undefined, model: string, row: Row): Values {
  const definition = world.db.model(model);
  const names = view?.fields.length
    ? view.fields.filter(field => !shapes.has(field.type)).map(field => field.name)
    : Object.keys(definition?.fields ?? {});
  const extra = Object.entries(definition?.fields ?? {}).flatMap(([name, { part_of }]) =>
    part_of && names.includes(part_of) ? name : [],
  );
  const described = definition?.store ? row : {};
  const result: Values = { ...described, id: row.id, rec_name: world.db.rec_name(model, row) };
  for (const name of [...names, ...extra]) Object.assign(result, wire(world, model, row, name));
  const style = definition?.row_style?.(row);
  if (style && view?.definition.record_style) result[view.definition.record_style] = JSON.stringify(style);
  const status = definition?.status?.(row);
  if (status) result.record_status = status;
  return result;
}

/** The values of a request in the form in which they are stored, without unknown and computed fields. */
export function stored(world: World, model: string, values: Values): Values {
  const result: Values = {};
  const fields = world.db.model(model)?.fields ?? {};
  for (const [name, value] of Object.entries(values)) {
    const field = fields[name];
    if (!field || field.compute || field.back) continue;
    if (files.has(field.type)) {
      const kept = file_value(world, field.type, value);
      if (kept !== undefined) result[name] = kept;
    } else if (value === '' && field.type !== 'char' && field.type !== 'text' && field.type !== 'html') {
      result[name] = null; // clients send an emptied date or choice as an empty text
    } else if (to_many.has(field.type) && !Array.isArray(value)) result[name] = [];
    else result[name] = value;
  }
  return result;
}

/** The new value of a file field. Undefined keeps the stored file. */
function file_value(world: World, type: string, value: any): unknown {
  if (value === null || value === '' || value === false) return null;
  if (typeof value !== 'object') return type === 'attachment' ? value : undefined;
  if (!value.data_changed) return;
  if (!value.data) return null;
  const file = read_file(value);
  return type === 'attachment' ? world.db.insert('attachment', { ...file, filename: file.name }).id : file;
}

/** A file from a request: its content arrives as a data URL. */
export function read_file({ name, type, data }: Values) {
  const [, declared, content] = /^data:([^;,]*)[^,]*;base64,(.*)$/s.exec(String(data ?? '')) ?? [];
  return {
    name: String(name || 'file'),
    type: String(type || declared || 'application/octet-stream'),
    data: content ?? String(data ?? ''),
  };
}
