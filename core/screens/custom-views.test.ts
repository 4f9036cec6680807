/*
 * Checks how a registry loads, keeps and drops the bundles of custom views. Each test gets a
 * registry whose connection answers from a plain server object and whose import step is replaced,
 * so no bundle code really runs. The list of requests and the list of imported sources show
 * whether a load reached the server and whether it got as far as running the code.
 */
import { expect, test, vi } from 'vitest';
import { CustomViewRegistry } from './custom-views';

const pack = { id: 7, key: 'cards' };
const Cards = () => null;

/** A registry whose server has one bundle for both channels. */
function registry(bundle: any, meta: any = { published_hash: 'a', preview_hash: 'a' }) {
  // The answers are looked up at each request, so a test can swap them between two loads.
  const server = { bundle, meta, asked: [] as string[], exports: { default: Cards } as any };
  const connection: any = {
    token: 'one',
    api_path: '/app/v1',
    dispatch: async (_type: string, path: string, args: any) => {
      const is_meta = path.endsWith('/meta');
      server.asked.push(is_meta ? 'meta' : args.channel);
      const answer = is_meta ? server.meta : server.bundle;
      // An Error given as an answer stands for a failed request and is thrown.
      if (answer instanceof Error) throw answer;
      return answer;
    },
  };
  const views = new CustomViewRegistry(connection);
  const ran: string[] = [];
  views._importModule = async (_address, { source }) => {
    // Notes just the first line of the source, so that text added below it doesn't matter to the
    // tests.
    ran.push(source.split('\n')[0]!);
    if (server.exports instanceof Error) throw server.exports;
    return server.exports;
  };
  return { views, server, ran, connection };
}
const good = { status: 'ok', js: 'code', hash: 'a' };

test('loads a bundle once, and again when the server announces another build', async () => {
  const { views, server, ran } = registry(good);
  const [first, second] = await Promise.all([views.ensure(pack), views.ensure(pack)]);
  // Two calls at the same time share one load: one question about the announced build and one for
  // the bundle.
  expect([first === second, first.Component, server.asked]).toEqual([true, Cards, ['meta', 'published']]);
  // A later call asks for the announced build again, the third request, but keeps the bundle
  // because the hash is still a.
  expect([await views.ensure(pack), server.asked.length]).toEqual([first, 3]);
  await views.ensure(pack, 'published', { force: true });
  server.meta = { published_hash: 'b' };
  // This bundle carries no hash of its own, so the entry takes the announced b.
  server.bundle = { status: 'ok', js: 'newer' };
  server.exports = { default: Cards, CustomScreen: Map };
  expect(await views.ensure(pack)).toMatchObject({ hash: 'b', ScreenClass: Map });
  expect(ran).toEqual(['code', 'code', 'newer']);

  await views.ensure(pack, 'preview');
  await views.ensure({ id: 8, key: 'other' });
  views.invalidate(pack);
  // Invalidating drops both channels of the package and leaves the other package alone.
  expect([...views.entries.keys()]).toEqual(['other:published']);
});

const error = { text: 'Unexpected ;', file: 'View.jsx', line: 3 };
// Each case gives the expected message, the server's answer and, where the bundle gets as far as
// being run, what the import yields.
test.each<[string, any, any?]>([
  ['The bundle does not match the announced build', { ...good, hash: 'b' }],
  ['This custom view has not been published yet', { error: 'not_published', status: 'missing' }],
  ['No room', { error: 'unavailable', message: 'No room' }],
  ['Build failed: Unexpected ; (View.jsx:3)', { status: 'error', errors: [error] }],
  ['Build failed: Unexpected ;', { status: 'error', errors: [{ text: error.text }] }],
  ['not_available', false],
  ['not_available', '<html>Sign in to our network</html>'],
  ['Custom view bundle unavailable (200)', {}],
  ['Bundle failed to evaluate: no such module', good, new Error('no such module')],
  ['Bundle has no default export (the CustomView component)', good, {}],
])(
  'tells why a bundle is unusable, and loads it again the next time: %s',
  async (message, bundle, exports) => {
    const { views, server, ran } = registry(bundle);
    if (exports) server.exports = exports;
    await expect(views.ensure(pack)).rejects.toThrow(message);
    expect(views.get('cards')).toMatchObject({ status: 'error', message });
    expect(ran).toEqual(exports ? ['code'] : []);
    // A failure must not stick: once the server gives a good answer, the same registry loads it.
    Object.assign(server, { bundle: good, exports: { default: Cards } });
    expect(await views.ensure(pack)).toMatchObject({ status: 'ok', Component: Cards });
  },
);

test('drops a lost answer, the bundle of another session and an older load', async () => {
  const { views, server, ran, connection } = registry(new Error('network'));
  await expect(views.ensure(pack)).rejects.toThrow('network');
  await expect(views.ensure({ key: 'cards' } as any)).rejects.toThrow('package {id, key} required');
  server.bundle = good;
  const load = views.ensure(pack);
  // The token changes while the load is waiting. The load must fail without leaving an entry, and
  // the code fetched for the old session must not run.
  connection.token = 'two';
  await expect(load).rejects.toThrow('session');
  expect([views.entries.size, ran]).toEqual([0, []]);

  let finish!: (exports: any) => void;
  views._importModule = vi.fn(async () => ({ default: Cards }));
  // The first import stays open until finish is called, while later ones return at once.
  vi.mocked(views._importModule).mockReturnValueOnce(new Promise(resolve => (finish = resolve)));
  const older = views.ensure(pack);
  // Waits until the older load has reached its import. Otherwise the newer load could be the one
  // to get the open promise.
  await vi.waitFor(() => expect(views._importModule).toHaveBeenCalled());
  views.invalidate(pack);
  server.bundle = { ...good, hash: 'b' };
  server.meta = { published_hash: 'b' };
  await views.ensure(pack);
  // The older load finishes last, yet the entry must keep the newer build b.
  finish({ default: () => 'older' });
  await older;
  expect(views.get('cards')).toMatchObject({ hash: 'b', Component: Cards });
});

test('runs no bundle outside of a browser', async () => {
  const { connection } = registry(good);
  // Built without the replaced import step, so the registry's own one runs and refuses.
  await expect(new CustomViewRegistry(connection).ensure(pack)).rejects.toThrow(
    'Bundle failed to evaluate: Custom view packages are only supported on web',
  );
});
