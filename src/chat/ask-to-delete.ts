import { alert } from '../host/alerts';

/** Asks the user whether to delete something, and calls `remove` if the answer is yes. */
export const ask_to_delete = (
  translate: (text: string) => string,
  question: string,
  name: string,
  remove: () => void,
) =>
  alert(question, name, [
    { text: translate('Cancel'), style: 'cancel' },
    { text: translate('Delete'), style: 'destructive', onPress: remove },
  ]);
