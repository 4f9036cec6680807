import { join } from 'node:path';
import { API, isUnionType, SignatureKind, SymbolFlags, type Type } from 'typescript/sync';
import { expect, test } from 'vitest';
import { users } from '../data/users.ts';
import { structured, type Values } from '../http.ts';
import { World } from '../world.ts';
import { views } from './index.ts';
import { menu_of } from './menu.ts';

const all = [...views.values()];
const world = new World();
/** The types by which `core` describes responses, each with all that this server sends of it. */
const descriptions: [file: string, type: string, sent: Values[]][] = [
  ['session/types.ts', 'MenuAnswer', users.map(user => menu_of(world.session_for(user, '', {}), 'web'))],
  ['screens/types.ts', 'ViewDefinition', all.map(view => view.definition)],
  ['fields/types.ts', 'FieldDefinition', all.flatMap(view => view.fields)],
  ['records/types.ts', 'ActionDefinition', all.flatMap(view => view.actions)],
  ['views/board/widgets.ts', 'BoardWidgetDefinition', all.flatMap(view => view.widgets)],
];

/** Options that are on by default, so that only `false` has an effect. */
const on_by_default = new Set(['visible', 'allow_create', 'allow_delete', 'free_text_search']);
const matters = (name: string, value: unknown) =>
  on_by_default.has(name) && typeof value === 'boolean'
    ? !value
    : value !== undefined && !['null', 'false', '""', '[]', '{}'].includes(JSON.stringify(value));

/** The names of all options, each with whether some view sends a value that has an effect. */
function read_options(): Map<string, boolean> {
  const api = new API();
  const rootFiles = descriptions.map(([file]) => join(import.meta.dirname, '../../core', file));
  const snapshot = api.createSnapshot({ createPrograms: [{ rootFiles, compilerOptions: {} }] });
  const { checker } = snapshot.getProjects()[0]!;

  const parts = (type: Type) => (isUnionType(type) ? type.getTypes() : [type]);
  /** False for functions and class instances: the client adds such members, no server sends them. */
  const is_data = (type: Type) =>
    !((type.getSymbol()?.flags ?? 0) & SymbolFlags.Class) &&
    !checker.getSignaturesOfType(type, SignatureKind.Call).length;
  function read_type(type: Type) {
    const symbol = type.getSymbol();
    const members = !symbol || checker.isArrayLikeType(type) ? [] : checker.getPropertiesOfType(type);
    const typed = members.map(({ name }, at) => ({ name, type: checker.getTypeOfSymbol(members[at]!) }));
    return {
      name: symbol?.name.startsWith('__') ? undefined : symbol?.name,
      options: typed.filter(option => parts(option.type).every(is_data)),
      entries: symbol ? checker.getIndexInfosOfType(type).map(({ valueType }) => valueType) : [],
    };
  }

  const options = new Map<string, boolean>();
  const known = new Map<number, ReturnType<typeof read_type>>();
  /**
   * Notes the options of a type, and which of them `value` sets. The first time it meets a type, it also
   * follows the options without a value, to learn the names inside them.
   */
  function look(type: Type, value: unknown, path: string) {
    const given = structured<Values>(value, {});
    for (const part of parts(type)) {
      const is_new = !known.has(part.id);
      if (is_new) known.set(part.id, read_type(part));
      const { name = path, options: own, entries } = known.get(part.id)!;
      for (const option of own) {
        const full_name = `${name}.${option.name}`;
        options.set(full_name, options.get(full_name) || matters(option.name, given[option.name]));
        if (is_new || given[option.name]) look(option.type, given[option.name], full_name);
      }
      for (const entry of entries)
        for (const each of is_new ? [{}, ...Object.values(given)] : Object.values(given))
          look(entry, each, path);
    }
  }

  for (const [index, [, name, sent]] of descriptions.entries()) {
    const exported = [...checker.getSymbolOfSourceFile(rootFiles[index]!)!.getExports().values()];
    const type = checker.getDeclaredTypeOfSymbol(exported.find(symbol => symbol.name === name)!);
    for (const each of sent) look(type, each, name);
  }
  api.close();
  return options;
}

/** Options that no view has to send, by the reason. */
const no_view_sends: { [reason: string]: string[] } = {
  'the designer needs them': [
    'FieldDefinition.ai_created',
    'FieldDefinition.ai_modified',
    'FieldDefinition.editable',
    'FieldDefinition.subtype',
    'GraphLevel.operations',
    'LayoutItem.moved',
    'LayoutItem.static',
    'SharedViewAttributes.record_id',
    'SharedViewAttributes.view',
    'ViewDefinition.shared_view_attributes',
    'ViewDefinition.view_edition_access',
    'ViewPermissions.new_field',
    'ViewPermissions.view_edition',
  ],
  'the client sets them itself': [
    'FieldDefinition.transition_condition',
    'TransitionDefinition.transition_id',
    'ViewDefinition.custom_id',
  ],
  'views of developers have them, see packages/made-views.ts': [
    'CustomPackage.id',
    'CustomPackage.key',
    'CustomPackage.record_mode',
    'ViewDefinition.custom_package',
    'ViewGroupMember.custom_package',
  ],
  'shared views have it, see api/public.ts': ['ViewDefinition.public'],
  'styles of rows have it': ['Style._fields'],
  'only other hosts read them': ['MenuAnswer.custom_home_view', 'MenuAnswer.tree_breaks'],
};

test('every option that the app reads is sent by some view', () => {
  const unsent = [...read_options()].flatMap(([name, is_sent]) => (is_sent ? [] : name));
  expect(unsent.sort()).toEqual(Object.values(no_view_sends).flat().sort());
});
