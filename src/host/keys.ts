import type { TextInput } from 'react-native';

/** Keys are a browser's affair: on the phone controls are touched. */
export const on_keys = (_keys: { [name: string]: () => void }): object => ({});
export const space_presses: object = {};
export const arrow_keys = (_role: string): object => ({});
export const focus_within = (_view: unknown, _role: string, _options?: object): void => undefined;
export const holds_focus = (_event: object): boolean => true;
export const remember_focus = () => (): void => undefined;
/** The phone's inputs do it themselves: `selectTextOnFocus`. */
export const select_all = (_event: { target: unknown }): void => undefined;
/** A text that is replaced loses its selection. */
export const select_again = (input: TextInput, text: string): void => input.setSelection(0, text.length);
