import { runInAction } from 'mobx';
import type { Record } from '../../records/record/record';
import { in_background } from '../background';
import type { ScreenGroup } from '../screen-group';

/** Open records that were made offline become those that the server has made of them. Typed changes stay. */
export function take_over_created(group: ScreenGroup | false, created: ReadonlyMap<number, number>) {
  if (!group) return;
  for (const screen of group.screens.values()) {
    for (const record of screen.data.records) {
      const id = created.get(record.id);
      if (id) take_over(record, id);
    }
    take_over_created(screen.field_childs, created);
    take_over_created(screen.modal_childs, created);
  }
}

function take_over(record: Record, id: number) {
  runInAction(() => {
    record.id = id;
    record.store({ id });
  });
  in_background(record.reload_values({ keep_changes: true }));
}
