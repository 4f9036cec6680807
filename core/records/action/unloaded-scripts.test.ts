import { expect, test, vi } from 'vitest';
import { with_server } from '../../screens/testing';
import { change_delays } from '../../testing';
import { a_draft, active, messages, open_sale, stored } from '../record/testing';
import { Action } from './action';

/** Browsers load the script engine over the network when the first script runs. */
const network = vi.hoisted(() => ({ load: undefined as (() => Promise<never>) | undefined }));
vi.mock('../../expr/scripts/quickjs.bundle.js', async original => {
  const bundle = await original<typeof import('../../expr/scripts/quickjs.bundle.js')>();
  return { ...bundle, load_quickjs: () => (network.load ?? bundle.load_quickjs)() };
});

with_server();

test('an action whose scripts can not be loaded does not run, and works once they can', async () => {
  // Import the engine first: on a slow machine, that takes longer than the clock below allows.
  await import('../../expr/scripts/quickjs.bundle.js');
  const form = await open_sale(a_draft().id);
  const { id } = active(form);
  const clock = change_delays(delay => (delay >= 50_000 ? 100 : delay));
  try {
    const validation_function = "return records[0].get_value('comment') === 'valid'";
    const save = new Action({ id: 901, name: 'save', type: 'create_update', validation_function }, form);
    const press = async (comment: string) => {
      active(form).set_value('comment', comment);
      return [!!(await save.execute([active(form)])), stored(id).comment === comment];
    };
    const failures = [() => Promise.reject(new Error('Loading failed')), () => new Promise<never>(() => {})];
    for (const load of failures) {
      network.load = load;
      expect(await press('valid')).toEqual([false, false]);
    }
    expect(messages()).toHaveLength(2);
    network.load = undefined;
    // From here on, loading may take its usual time.
    clock.mockRestore();
    expect(await press('not valid')).toEqual([false, false]);
    expect(await press('valid')).toEqual([true, true]);
  } finally {
    clock.mockRestore();
  }
});
