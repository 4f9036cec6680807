/*
 * Runs agents on opened screens against a simulated server. The first test feeds an agent's
 * proposal into a form's design and follows it through the screen into what the server stores. The
 * second submits prompts, clicks the entries that come back, and sends files both ways. The
 * managers get a fast clock before their session is awaited, and are disposed of at the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { design, in_browser } from '../design/testing';
import { declare_environment } from '../expr/environment';
import { connection, open_view, server, settled, until, with_server } from '../screens/testing';
import { snack_texts } from '../session/testing';
import { fast_clock } from './testing';

type Json = any;

with_server();
beforeEach(() => {
  server.world.agents.pace = 20;
});
afterEach(() => declare_environment('native'));

/** Stands for the browser's `FileReader`, which Node.js lacks. */
class Reader {
  result = '';
  onload = () => {};
  /**
   * The result is set before `onload` runs, because a handler reads it from the reader at that
   * moment. btoa throws for characters above U+00FF, so files in these tests need plain text.
   */
  async readAsDataURL(file: Blob) {
    this.result = `data:text/plain;base64,${btoa(await file.text())}`;
    this.onload();
  }
}
vi.stubGlobal('FileReader', Reader);

const party_form = 11;
/**
 * Reads what the server holds rather than what the screen shows. It returns all matches, so a
 * field that was stored twice gives a length of 2.
 */
const stored = (label: string) =>
  server.world.designs.view(party_form)!.fields.filter(({ description }) => description === label);

test.each(['contract', 'form'])(
  'an agent proposes fields and their places, which a single save stores (%s)',
  async kind => {
    // The proposal must be stored alike in both modes. The cache is emptied after the switch, so
    // that nothing read earlier is reused.
    server.world.designs.contracts = kind === 'contract';
    connection.cache.clear();
    await in_browser();
    const { screen, editor } = await design(party_form);
    screen.agents_config = { edition_mode_agent: { id: 1, name: 'Designer' } } as Json;
    const manager = screen.get_agent_manager();
    manager.clock = fast_clock;
    await manager.session_ready;
    expect(manager.get_session_query()).toEqual({ bound_model: 'portal.view', bound_record_id: party_form });

    // A deep copy, as the proposal must not change the layout that the screen is showing.
    const layouts = structuredClone(screen.view_layout!.layouts) as Json;
    const [breakpoint] = Object.keys(layouts) as [string];
    // The new item refers to its field by the key "card", since the proposed field has no id of
    // its own yet.
    layouts[breakpoint] = [...layouts[breakpoint], { i: 'card', x: 3, y: 40, w: 5, h: 2 }];
    manager.update_from_session({
      working_changes: {
        fields: {
          card: { ai_new: true, type: 'integer', name: 'card', description: 'Form no.' },
          name: { ai_modified: true, description: 'Full name' },
          nowhere: { ai_modified: true, description: 'Nothing' },
        },
        view_layout: { layouts },
      },
    });
    // A negative id marks the field that was added on the screen and isn't stored yet.
    const added = screen.fields.find(field => Number(field.id) < 0)!;
    await until(() => added.edition_record && added.edition_record.get_value('description') === 'Form no.');
    await until(() => screen.get_field_by_name('name')!.description === 'Full name');
    const places = () => (screen.view_layout!.layouts as Json)[breakpoint] as Json[];
    // The item proposed as "card" is now found under the field's temporary id, still at x 3 and 5
    // wide. The expected array has one element, so a duplicate place would fail too.
    expect(places().filter(({ i }) => i === String(added.id))).toMatchObject([{ x: 3, w: 5 }]);
    await editor.save_pending_changes();
    expect([editor.has_pending_changes(), stored('Form no.').length, stored('Full name').length]).toEqual([
      0, 1, 1,
    ]);
    // In the stored definition the item goes by "card" again, not by the temporary negative id.
    const layout = (server.world.designs.view(party_form)!.definition as Json).view_layout;
    expect(JSON.stringify(layout)).toContain('"i":"card"');
    manager.dispose();
  },
);

test("an agent's links and plans open over the screen, and files are uploaded and downloaded", async () => {
  const form = await open_view(connection, 21, { current_search: [['id', '=', 1]] });
  const manager = form.get_agent_manager();
  manager.clock = fast_clock;
  await manager.session_ready;
  await manager.submit('offer something');
  await until(() => !manager.loading);
  const links = manager.entries.filter(entry => entry.content_type === 'view_link');
  const [list, record] = links as [Json, Json];
  const opened = (await manager.on_entry_click({ ...list, view_link_action: 'open_modal' })) as Json;
  await settled(opened);
  // Checked first, because `every` is also true for an empty list.
  expect(opened.data.records.length).toBeGreaterThan(0);
  expect(opened.data.records.every((row: Json) => row.get_value('priority') === 'urgent')).toBe(true);
  const one = (await manager.on_entry_click({ ...record, view_link_action: 'open_modal' })) as Json;
  await settled(one);
  expect([one.active_record.id, one.modal_target]).toEqual([1, 'modal']);

  await manager.submit('a plan, please');
  await until(() => manager.awaiting_human);
  const approval = manager.entries.find(entry => entry.content_type === 'hitl_approval')!;
  const plan = (await manager.on_entry_click({ ...approval, hitl_action: 'open_plan' })) as Json;
  await settled(plan);
  expect(plan.active_record.get_value('name')).toBe('Deliver what is late');

  const saved: string[][] = [];
  // Collects the downloads as pairs of URL and name, so that their number and content can be
  // checked.
  form.fileHandler = ((_: Json, url: string, name: string) => void saved.push([url, name])) as Json;
  const data = `data:text/plain;base64,${btoa('Hello')}`;
  const file = { name: 'greeting.txt', type: 'text/plain', data } as Json;
  // Only one request is dropped, so the first upload fails and the second, with the same file,
  // goes through.
  server.world.faults.add({ path: '/attachment/*', drop: 'before', times: 1 });
  await expect(manager.upload_prompt_attachment(file)).rejects.toThrow("Can't reach the server");
  const attachment = await manager.upload_prompt_attachment(file);
  await manager.submit('approved', { attachment_ids: [attachment.id], attachments: [attachment] });
  const entry = manager.entries.findLast(each => each.content_type === 'attachment')!;
  await manager.on_entry_click(entry as Json);
  expect(saved.map(([url, name]) => [atob(url!.split(',')[1]!), name])).toEqual([['Hello', 'greeting.txt']]);
  // A refused download must not reach the file handler: the list keeps its one entry, and the user
  // gets a message instead.
  server.world.faults.add({ path: '/attachment/*', status: 403, times: 1 });
  await manager.on_entry_click(entry as Json);
  expect([saved.length, snack_texts(connection).at(-1)]).toEqual([1, 'No se pudo descargar el archivo.']);
  manager.dispose();
});
