import type { RecordId, RecordValues } from '../../records/types';
import type { Connection } from '../../session/connection/connection';
import { screens_of, with_opened } from '../../session/open-screens/in-sight';
import { is_object } from '../../session/requests/answers';
import { records_in } from '../../session/unsaved-work';

/**
 * The linked records of a model whose data the open screens have. The device keeps no copies of some models, and then only
 * the form in which the user has chosen a record knows its name.
 */
export function shown_links({ main_screen_group }: Connection, model: string): RecordValues[] {
  const rows = screens_of(main_screen_group)
    .flatMap(with_opened)
    .flatMap(screen => {
      const links = (screen.fields ?? []).filter(({ attributes }) => attributes.target_model === model);
      return records_in(screen).flatMap(record => links.flatMap(({ name }) => record.get_value(`${name}.`)));
    });
  return rows.filter(is_object);
}

/** What the open screens show of a record. Empty if they don't show it. */
export function shown_values({ main_screen_group }: Connection, model: string, id: RecordId): RecordValues {
  const screens = screens_of(main_screen_group).flatMap(with_opened);
  const records = screens.filter(screen => screen.model === model).flatMap(records_in);
  return records.find(record => record.id === id)?._values ?? {};
}
