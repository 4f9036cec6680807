import type { RecordValues } from '../../records/types';
import type { Connection } from '../connection/connection';
import { type TextValues, translated } from '../language/translated';
import type { DialogNotification, DialogOptions } from './snacks';

/** `is_wanted` gives false once the user has closed the question by another button. The work must then not go on. */
type Choice = readonly [label: string, color: string, work?: (is_wanted: () => boolean) => unknown];

interface QuestionOptions extends Pick<DialogOptions, 'html' | 'interrupts'> {
  values?: TextValues;
  /** Adds a button that goes back without a choice. */
  back?: boolean;
  /** Replaces the same question if it is still open, also if that one is about something else. */
  once?: boolean;
  /** Text below the question, which says what it is about. */
  about?: string;
}

/** What each dialog asks, without what it is about. */
const questions = new WeakMap<DialogNotification, string>();

/** Asks in the user's language. The dialog closes when the chosen work is done, and stays when it has failed. */
export function ask_person(
  { locale, notifications }: Pick<Connection, 'locale' | 'notifications'>,
  question: string,
  choices: readonly Choice[],
  { values, html, interrupts, back = false, once = false, about = '' }: QuestionOptions = {},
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
  const same = once ? notifications.dialog_queue.filter(open => questions.get(open) === message) : [];
  for (const { id } of same) notifications.removeDialog(id);
  const dialog = notifications.addDialog({ message: message + about, html, interrupts, actions }, back);
  questions.set(dialog, message);
  return dialog;
}

/**
 * Asks about a record whose save got no answer. `twin` is an equal record on the server, and only the user can tell
 * whether it is this one or an older one. Without `twin`, the server can't say whether it has the record.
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
      { values: { name: String(twin.rec_name || twin.name || twin.id) }, back: true, interrupts: true },
    );
  else
    ask_person(
      connection,
      "The connection was lost while this record was being saved, and the server can't say whether it has it. Save it again?",
      [['Save again', 'primary', save_anew]],
      { back: true, interrupts: true },
    );
}
