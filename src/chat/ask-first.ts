import { alert } from '../host/alerts';

/** Asks the user before something final is done, and calls `act` if the answer is yes. */
export const ask_first = (
  translate: (text: string) => string,
  question: string,
  name: string,
  act: () => void,
  answer: 'Delete' | 'Archive' = 'Delete',
) =>
  alert(question, name, [
    { text: translate('Cancel'), style: 'cancel' },
    { text: translate(answer), style: 'destructive', onPress: act },
  ]);
