import type { One2ManyField } from '../../../core/fields/one2many/one2many';
import type { Screen } from '../../../core/screens/screen/screen';
import { succeeded } from '../../../core/session/answers';

/** Whether a person has typed something into the form that isn't saved. Defaults alone are no loss. */
export function has_edits(screen: Screen): boolean {
  const record = screen.active_record;
  if (!record || screen.type !== 'form' || !screen.has_pending_changes()) return false;
  return record.work.edits.position > 0 || Object.keys(record.get_changed_childs_records()).length > 0;
}

/** A new record that was begun without a connection gets its defaults; what has been typed stays. */
export function ask_defaults_again({ active_record: record }: Screen) {
  if (!record || record.id > 0 || !record.work.lacks_defaults) return;
  record.work.lacks_defaults = false;
  record.setDefaultValues().catch(() => (record.work.lacks_defaults = true));
}

/** Empties a form that is being left, so that nothing of its edits is there when it is opened again. */
export function give_up_edits({ data }: Screen) {
  for (const field of data.o2m_fields) (field as One2ManyField).release();
  data.clearRecords();
}

/** Goes on once the edits are saved or given up. `give_up` is for forms that outlive their leaving. */
export function ask_before_leaving(screen: Screen, go_on: () => void, give_up?: () => void) {
  const t = (text: string) => screen.connection.locale?.translate(text) ?? text;
  const save = async () => {
    if (succeeded(await screen.save_active_record({ with_childs: true }))) go_on();
    return true;
  };
  const discard = () => {
    give_up?.();
    go_on();
    return true;
  };
  const actions = [
    ...(screen.default_save_action ? [{ name: t('Save'), color: 'primary', callback: save }] : []),
    { name: t('Discard'), color: 'secondary', callback: discard },
    { name: t('Cancel'), color: 'transparent_border', callback: () => true },
  ];
  const message = t('You have unsaved changes. Save them before leaving this form?');
  screen.notifications.addDialog({ message, html: false, actions });
}
