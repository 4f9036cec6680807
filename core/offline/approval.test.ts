import { expect, test, vi } from 'vitest';
import '..';
import type { Record } from '../records/record/record';
import type { FormScreen } from '../screens/form';
import type { Screen } from '../screens/screen/screen';
import { open_view, settled, until } from '../screens/testing';
import { phone, server, with_phone } from './testing';

with_phone();

test('an approval waits until the server has the correction that was saved without network', async () => {
  const { db, workflows } = server.world;
  workflows.locks = false;
  const sale = db.all('sale').find(({ state }) => state === 'draft')!;
  sale.state = 'waiting';
  const search = { current_search: [['id', '=', sale.id]] } as any;
  const form = await open_view<FormScreen>(phone.connection, 21, search);
  const shown = ({ active_record }: Screen) => active_record as Record;
  const press = ({ workflow }: Screen, name: string) => {
    const button = workflow && workflow.buttons.find(each => each.name === name);
    return (button as any).custom_action.execute([shown(form)]);
  };
  await press(form, 'answer');
  await until(() => form.current_modals[0]?.active_record, 'the approval');
  const [approval] = form.current_modals as [Screen];
  await settled(approval);
  shown(approval).set_value('reason', 'A good customer');
  const submit = workflows.submit.bind(workflows);
  const approved: unknown[] = [];
  vi.spyOn(workflows, 'submit').mockImplementation((...answer) => {
    approved.push(sale.comment);
    return submit(...answer);
  });
  phone.network(false);
  shown(form).set_value('comment', 'Only one piece');
  await press(approval, '1');
  phone.network(true);
  await press(approval, '1');
  expect([approved, sale.state]).toEqual([['Only one piece'], 'confirmed']);
});
