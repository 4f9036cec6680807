import type { OfflineArgs, OfflineRequest } from '../session/services';
import { type DayDefaults, present_values } from './copies/day-defaults';
import { as_row } from './copies/rows';
import type { Database } from './database';
import { delete_on_device } from './saves/deletions';
import { save_offline } from './saves/saving';

export type Getter = (args: OfflineArgs, request: OfflineRequest) => Promise<unknown>;

/** The requests that the device can answer, by their path below the server's origin. */
export function path_getters(store: Database): Map<string, Getter> {
  const menu: Getter = async (args, { path }) => {
    // The last answer is the menu of the company and role in which the user works.
    return (await store.answers.get(path, args)) ?? as_row(await store.getRoutes());
  };
  const new_record: Getter = async (args, { path }) => [
    present_values(((await store.answers.get(path, args)) ?? {}) as DayDefaults),
  ];
  return new Map<string, Getter>([
    ['/app/v1/view/fields', args => store.fields_handler.getFields(args)],
    ['/app/v1/view/extended_fields', args => store.extra_fields.get(args)],
    ['/app/v1/field/field_options', args => store.fields_handler.getFieldOptions(args)],
    ['/app/v1/field/get_option_values', args => store.fields_handler.getOptionValues(args)],
    ['/app/v1/view/actions', args => store.getActions(args)],
    ['/app/v1/data/get', async args => store.pool.get(args.model).get_data(args)],
    ['/app/v1/user/context', async () => as_row(await store.getUserContext())],
    ['/app/v1/user/menu', menu],
    ['/app/v1/theme/host_theme', async () => as_row(await store.getTheme())],
    ['/app/v1/data/save', (_args, request) => save_offline(store, request)],
    ['/app/v1/data/delete', (_args, request) => delete_on_device(store, request)],
    ['/app/v1/view/default_values', new_record],
    ['/app/v1/view_handler/editor_definitions', async () => ({})],
    ['/app/v1/view_handler/view_wizards', async () => []],
    ['/app/v1/theme_logo', async () => false],
  ]);
}
