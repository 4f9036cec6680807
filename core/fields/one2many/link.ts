import { when } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import { same_id } from '../../session/requests/answers';
import type { One2ManyField } from './one2many';

/** Hides the field that links a row to its record, in the list and in the forms of rows. The server fills it in. */
export function hide_link(field: One2ManyField, screen: Screen) {
  const list = field.list_screen;
  if (!field.relate_field || !list) return;
  when(
    () => screen.fields.length > 0 && list.fields.length > 0,
    () => {
      const name = find_link(field, list)?.name;
      for (const link of screen.fields.filter(each => each.name === name)) {
        link.set_visible(false);
        link.set_mobile_settings({});
        link.set_required(false);
      }
    },
  );
}

export function find_link(field: One2ManyField, screen: Screen) {
  // A field's separate label comes before it and has the same `original_id`, so take the last match.
  return screen.fields.findLast(
    ({ id, original_id }) => same_id(id, field.relate_field) || same_id(original_id, field.relate_field),
  );
}
