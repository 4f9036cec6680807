import type { FieldDefinition } from '../fields/types';
import { type_of } from './field-types';

/** The names in a list such as "quantity; price". */
export const read_dependencies = (text: FieldDefinition['formula_dependencies']): string[] =>
  String(text || '')
    .split(/[;,]/)
    .map(name => name.trim())
    .filter(Boolean);

/** The fields from which the server computes the value of this one. */
export function dependencies_of({ type, formula_dependencies, lookup_expression }: Partial<FieldDefinition>) {
  if (type_of(String(type)).shows !== 'computed') return [];
  return read_dependencies(formula_dependencies || String(lookup_expression || '').split('.')[0]);
}

/**
 * The computed values that are wrong once these fields have changed, until the server computes them again. Changed fields
 * aren't among them: a script of the view may have worked out a total by itself.
 */
export function outdated_by(
  fields: Iterable<{ name: string; formula_dependencies: readonly string[] }>,
  names: Iterable<string>,
): string[] {
  const computed = [...fields].filter(field => field.formula_dependencies.length);
  const changed = new Set([...names].map(name => name.toLowerCase()));
  const outdated: string[] = [];
  // This set grows, because computed values can depend on others.
  for (const each of changed)
    for (const { name, formula_dependencies } of computed) {
      if (changed.has(name.toLowerCase())) continue;
      if (!formula_dependencies.some(dependency => dependency.toLowerCase() === each)) continue;
      changed.add(name.toLowerCase());
      outdated.push(name);
    }
  return outdated;
}

/** Replaces outdated values. Unlike null, `undefined` is never sent: JSON leaves it out. */
export const emptied = (names: Iterable<string>): { [name: string]: undefined } =>
  Object.fromEntries(
    [...names].flatMap(name => [
      [name, undefined],
      [`${name}.`, undefined],
    ]),
  );
