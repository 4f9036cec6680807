/** Keys are a browser's affair: on the phone controls are touched. */
export const on_keys = (_keys: Record<string, () => void>): object => ({});
export const arrow_keys = (_role: string): object => ({});
export const focus_within = (_view: unknown, _role: string): void => undefined;
export const holds_focus = (_event: object): boolean => true;
export const remember_focus = () => (): void => undefined;
/** The phone's inputs do it themselves: `selectTextOnFocus`. */
export const select_all = (_event: { target: unknown }): void => undefined;
