import { files, type Row, shapes, to_many } from '../db/model.ts';
import type { Values } from '../http.ts';
import type { View } from '../views/build.ts';
import type { World } from '../world.ts';

/** What the client shows of a linked record. */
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

/** What else a relation shows of its records. */
export const read_fields = (field: Values) =>
  `${field.read_fields ?? ''};${field.rec_name_field ?? ''}`.split(/[;,]/).filter(Boolean);

/** "model,id" with the record's name. */
function referenced(world: World, text: unknown): Values | null {
  const [model = '', id] = String(text ?? '').split(',');
  const found = companion(world, model, id);
  return found && { ...found, model, model_string: world.db.model(model)?.label };
}

/** A value as the client reads it, with its companion when it links to something. */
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

/** A complete record of a view. */
export function present(world: World, view: View | undefined, model: string, row: Row): Values {
  const definition = world.db.model(model);
  const names = view?.fields.length
    ? view.fields.filter(field => !shapes.has(field.type)).map(field => field.name)
    : Object.keys(definition?.fields ?? {});
  const described = definition?.store ? row : {};
  const result: Values = { ...described, id: row.id, rec_name: world.db.rec_name(model, row) };
  for (const name of names) Object.assign(result, wire(world, model, row, name));
  const style = definition?.row_style?.(row);
  if (style && view?.definition.record_style) result[view.definition.record_style] = JSON.stringify(style);
  const status = definition?.status?.(row);
  if (status) result.record_status = status;
  return result;
}

/** Keeps what a client may write: known, stored fields in the form in which they are kept. */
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
      result[name] = null; // an emptied date or list arrives as an empty text
    } else if (to_many.has(field.type) && !Array.isArray(value)) result[name] = [];
    else result[name] = value;
  }
  return result;
}

/** undefined leaves the stored file alone. */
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
