import type { One2ManyField } from '../../../core/fields/one2many/one2many';
import type { Screen } from '../../../core/screens/screen/screen';
import { succeeded } from '../../../core/session/answers';
import type { Connection } from '../../../core/session/connection/connection';
import { has_edits, type ScreenGroup } from '../../../core/session/screen-group';

export { has_edits };

/** A new record that was begun without a connection gets its defaults; what has been typed stays. */
export function ask_defaults_again({ active_record: record }: Screen) {
  if (!record || record.id > 0 || !record.work.lacks_defaults) return;
  record.work.lacks_defaults = false;
  record.setDefaultValues().catch(() => (record.work.lacks_defaults = true));
}

/** Empties a form that is being left, so that nothing of its edits is there when it is opened again. */
export function give_up_edits(screen: Screen) {
  const { data } = screen;
  for (const field of data.o2m_fields) (field as One2ManyField).release();
  data.clearRecords();
  data.setChanged(false);
  screen.set_active_record(false);
}

/** The screens of a group, and those opened from them, that hold something a person has typed and not saved. */
function edited_screens(group: ScreenGroup | false): Screen[] {
  if (!group || !group.screens) return [];
  return [...group.screens.values()].flatMap(screen => {
    const is_edited = screen.type === 'form' ? has_edits(screen) : screen.is_dirty;
    return [...edited_screens(screen.modal_childs), ...(is_edited ? [screen] : [])];
  });
}

/** Ends the session, once nothing that was typed would be lost with it unasked. */
export function sign_out(connection: Connection) {
  const edited = edited_screens(connection.main_screen_group);
  const leave = () => connection.logout();
  if (!edited.length) return leave();
  const save = async () => {
    for (const screen of edited) if (!(await screen.save_before_reload())) return false;
    return true;
  };
  ask_to_save(connection, 'You have unsaved changes. Save them before signing out?', save, leave, leave);
}

/** Goes on once the edits are saved or given up. `give_up` is for forms that outlive their leaving. */
export function ask_before_leaving(screen: Screen, go_on: () => void, give_up?: () => void) {
  const save = async () => succeeded(await screen.save_active_record({ with_childs: true }));
  const discard = () => {
    give_up?.();
    go_on();
  };
  const question = 'You have unsaved changes. Save them before leaving this form?';
  ask_to_save(screen.connection, question, screen.default_save_action && save, go_on, discard);
}

function ask_to_save(
  { locale, notifications }: Connection,
  question: string,
  save: (() => Promise<boolean>) | false | undefined,
  go_on: () => void,
  discard: () => void,
) {
  const t = (text: string) => locale?.translate(text) ?? text;
  const save_first = async () => {
    if (save && (await save())) go_on();
    return true;
  };
  const give_up = () => {
    discard();
    return true;
  };
  const actions = [
    ...(save ? [{ name: t('Save'), color: 'primary', callback: save_first }] : []),
    { name: t('Discard'), color: 'secondary', callback: give_up },
    { name: t('Cancel'), color: 'transparent_border', callback: () => true },
  ];
  notifications.addDialog({ message: t(question), html: false, actions });
}
