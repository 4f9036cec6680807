import { observable, runInAction } from 'mobx';

const open = observable.box(0);

/** Whether the system shows a sheet of its own over the app, such as its file picker. */
export const is_system_sheet_open = () => open.get() > 0;

const count = (change: number) => runInAction(() => open.set(open.get() + change));

/**
 * Everything that the system shows in a sheet goes through here: on iPhones the app's own windows would lie over it, and
 * make way while it is open.
 */
export async function with_system_sheet<T>(show: () => Promise<T>): Promise<T> {
  count(1);
  try {
    return await show();
  } finally {
    count(-1);
  }
}
