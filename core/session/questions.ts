import type { RecordValues } from '../records/types';
import type { Connection } from './connection/connection';
import type { DialogNotification } from './snacks';
import { type TextValues, translated } from './translated';

/** `is_wanted` is false once the person has closed the question by another button: they don't go on then. */
type Choice = readonly [label: string, color: string, work?: (is_wanted: () => boolean) => unknown];

interface QuestionOptions {
  values?: TextValues;
  html?: boolean;
  /** Offers a way back as well. */
  back?: boolean;
  /** Takes the place of the same question where that is still open. */
  once?: boolean;
}

/** Asks in the person's language. The question goes when the chosen work is done, and stays when it has failed. */
export function ask_person(
  { locale, notifications }: Pick<Connection, 'locale' | 'notifications'>,
  question: string,
  choices: readonly Choice[],
  { values, html = false, back = false, once = false }: QuestionOptions = {},
): DialogNotification {
  const message = translated(locale, question, values);
  const actions = choices.map(([label, color, work]) => ({
    name: translated(locale, label),
    color,
    callback: async () => {
      await work?.(() => dialog.is_open);
      return true;
    },
  }));
  const same = once ? notifications.dialog_queue.filter(open => open.message === message) : [];
  for (const open of same) open.remove();
  const dialog = notifications.addDialog({ message, html, actions }, back);
  return dialog;
}

/**
 * Only a person can tell a record that was stored by a save without an answer from an older one that is just like it.
 * Without a twin the server can't say whether it has the record.
 */
export function ask_about_twin(
  connection: Connection,
  twin: RecordValues | undefined,
  save_anew: () => unknown,
  take_twin: () => unknown,
) {
  if (twin)
    ask_person(
      connection,
      'The connection was lost while this record was being saved. The server has one with the same values: "{name}". Is it this one?',
      [
        ['No, save a new one', 'transparent_border', save_anew],
        ["Yes, that's it", 'primary', take_twin],
      ],
      { values: { name: String(twin.rec_name || twin.name || twin.id) }, back: true },
    );
  else
    ask_person(
      connection,
      "The connection was lost while this record was being saved, and the server can't say whether it has it. Save it again?",
      [['Save again', 'primary', save_anew]],
      { back: true },
    );
}
