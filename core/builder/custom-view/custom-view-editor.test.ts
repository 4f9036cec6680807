/*
 * Checks how the custom view editor builds, previews and publishes a package, using the test
 * server and a simple store of bundles. Most tests open the same package, change its code, and
 * compare the editor's state with what the server has stored. Delays and faults on the server
 * create the moments that are hard to reach by hand: text typed during a build, a publish without
 * an answer, and a build that ends after the user has left.
 */
import { beforeEach, expect, test } from 'vitest';
import { connection, server, settled, until, with_server } from '../../screens/testing';
import { code_of, open_editor, requests } from '../testing';
import { type CustomViewEditorScreen, preview_views } from './custom-view-editor';

with_server();

/** Stands in for the browser host's store of bundles. It doesn't run them. */
class Bundles {
  /**
   * Keyed by package and channel, as in "party_cards:preview", so a preview build doesn't replace
   * the published bundle.
   */
  readonly kept = new Map<string, { hash: string; js: string }>();
  get(key: string, channel = 'published') {
    return this.kept.get(`${key}:${channel}`) ?? null;
  }
  invalidate(key: string) {
    for (const channel of ['published', 'preview']) this.kept.delete(`${key}:${channel}`);
  }
  /**
   * Asks the server on each call and ignores what is kept, so a test gets the bundle as it is
   * stored now.
   */
  async ensure({ id, key }: any, channel = 'published'): Promise<any> {
    const bundle: any = await connection.dispatch('GET', `/custom-view/${id}/bundle`, { channel });
    if (!bundle?.js) throw new Error('This custom view has not been published yet');
    this.kept.set(`${key}:${channel}`, bundle);
    return bundle;
  }
}
let bundles: Bundles;
// A new store for each test, so that no bundle is carried over from the one before.
beforeEach(() => {
  bundles = new Bundles();
});

async function open_cards() {
  const editor = await open_editor<CustomViewEditorScreen>(307, 1);
  // Set before the first build, so that the previews of these tests load their bundles from here.
  (editor.group as any).custom_views = bundles;
  return editor;
}
/**
 * A function, because each call has to read what the server holds at that moment.
 */
const cards = () => code_of('custom-view', 1);

test('the views of a package are read in every form that the server sends', () => {
  // A view can be a plain id, a pair of id and name, or an object. A null name gives a label such
  // as "View 8", and entries without an id are left out.
  const views = [7, [8, null], [9, 'Orders'], { id: 10, title: 'Board' }, { title: 'no id' }, null, 'text'];
  expect(preview_views(views).map(({ label }) => label)).toEqual(['View 7', 'View 8', 'Orders', 'Board']);
  expect(preview_views('7')).toEqual([]);
});

test('a custom view can be built, previewed with real records, and published', async () => {
  const editor = await open_cards();
  expect(editor.publishState).toBe('never_published');
  await editor.preview();
  // The build itself works without a preview view. Only the rendering needs one, hence the message
  // beside the status "ok".
  expect([editor.buildResult, editor.previewError]).toMatchObject([
    { status: 'ok' },
    'Select a preview view to render.',
  ]);

  const id = await editor.createPreviewView('Cards');
  // The created view is also selected, so the next preview has something to render.
  expect([id, editor.availablePreviewViews]).toEqual([editor.previewView, [{ id, label: `View ${id}` }]]);
  editor.onCodeChange("export default () => 'cards of parties';\n");
  await editor.preview();
  const first = editor.previewScreen!;
  await settled(first);
  expect([editor.centerView, first.type, first.data.records.length > 0]).toEqual(['preview', 'custom', true]);
  expect(bundles.get('party_cards', 'preview')?.js).toContain('cards of parties');

  expect(await editor.publish('First cards')).toMatchObject({ status: 'ok' });
  expect([editor.publishState, cards().last.message]).toEqual(['published', 'First cards']);
  // Without a channel the published bundle is fetched, which the earlier preview build alone would
  // not have provided.
  expect((await bundles.ensure({ id: 1, key: 'party_cards' })).js).toContain('cards of parties');

  editor.onCodeChange('export default () => (;');
  expect(await editor.preview()).toMatchObject({
    status: 'error',
    errors: [{ file: 'CustomView.jsx', line: 1 }],
  });
  // A build with errors keeps the last working preview on the screen.
  expect([editor.publishState, editor.previewScreen === first]).toEqual(['unpublished_changes', true]);
  // Publishing the broken code is refused, and the bundle published before stays in place.
  expect([await editor.publish(), cards().extra.published.js.includes('cards')]).toEqual([false, true]);
});

test('publishing includes text typed since the last build, and happens only once', async () => {
  const editor = await open_cards();
  await editor.createPreviewView('Cards');
  server.world.faults.add({ path: '*/preview', delay: 60, times: 1 });
  const build = editor.preview();
  // The build's request must be out before the text changes. Otherwise the new text could be part
  // of that build and the test would prove nothing.
  await until(() => requests('/custom-view/1/preview').length);
  editor.onCodeChange("export default () => 'typed last';\n");
  // Both calls start in the same moment. The first one publishes, and the second returns false
  // because of it.
  const [published, again] = await Promise.all([editor.publish('Cards'), editor.publish('Cards')]);
  await build;
  expect([published, again]).toMatchObject([{ status: 'ok' }, false]);
  expect(cards().extra.published.js).toContain('typed last');
});

test('publishing fails without an answer, and does not start if a file can not be saved', async () => {
  const editor = await open_cards();
  // One answer with status 504. The publishing flag has to be released afterwards, or no later
  // attempt could start.
  server.world.faults.add({ path: '*/publish', status: 504, times: 1 });
  expect([await editor.publish(), editor.publishing]).toEqual([false, false]);
  editor.clearBuildResult();
  editor.onCodeChange('new');
  server.world.faults.add({ path: '*/file', method: 'PUT', body: { error: 'Locked' } });
  // Counted before the attempt, to show that a file that can't be saved prevents the build as
  // well.
  const builds = requests('/preview').length;
  expect([await editor.publish(), editor.previewError]).toEqual([false, 'Could not save CustomView.jsx']);
  // The single publish request is the one that got no answer above.
  expect([requests('/preview').length, requests('/publish').length]).toEqual([builds, 1]);
});

test('a late build does not show after the user has switched to another package', async () => {
  // The second package, opened below under id 2. Its view 10 shows when the editor has switched.
  server.world.db.insert('portal.custom.view', {
    name: 'Other',
    key: 'other',
    record_mode: 'list',
    views: [10],
  });
  const editor = await open_cards();
  await editor.createPreviewView();
  // Slows the build down enough for the switch to happen before its answer arrives.
  server.world.faults.add({ path: '*/preview', delay: 60 });
  const build = editor.preview();
  await until(() => requests('/preview').length);
  await editor.do_search({ current_search: [['id', '=', 2]] });
  await until(() => editor.previewView === 10);
  await build;
  // The late answer leaves no trace: no screen, no result, no running state, and the code stays in
  // the center.
  expect([editor.previewScreen, editor.buildResult, editor.building, editor.centerView]).toEqual([
    null,
    null,
    false,
    'code',
  ]);
});
