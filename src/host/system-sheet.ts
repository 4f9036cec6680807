import { observable, runInAction } from 'mobx';

const open = observable.box(0);

/** Whether the system shows one of its own sheets over the app, such as its file picker. */
export const is_system_sheet_open = () => open.get() > 0;

const count = (change: number) => runInAction(() => open.set(open.get() + change));

/** Wrap each call that opens a system sheet. On iPhones the app's windows would cover the sheet, so they hide. */
export async function with_system_sheet<T>(show: () => Promise<T>): Promise<T> {
  count(1);
  try {
    return await show();
  } finally {
    count(-1);
  }
}
