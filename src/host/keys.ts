import type { TextInput } from 'react-native';

/** Keyboard support exists only in the browser build (`keys.web.ts`). On the phone most of these do nothing. */
export const on_keys = (_keys: { [name: string]: () => void }): object => ({});
export const space_presses: object = {};
/** Props for the app's root view, which gets the change events of all text fields. */
export const on_typing = (typed: () => void): object => ({ onChange: typed });
export const arrow_keys = (_role: string): object => ({});
export const focus_within = (_view: unknown, _role: string, _options?: object): void => undefined;
export const is_focus_inside = (_event: object): boolean => true;
export const remember_focus = () => (): void => undefined;
/** Does nothing here: on the phone the property `selectTextOnFocus` does it. */
export const select_all = (_event: { target: unknown }): void => undefined;
/** Selects the text of an input again: it loses its selection when the app replaces its text. */
export const select_again = (input: TextInput, text: string): void => input.setSelection(0, text.length);
