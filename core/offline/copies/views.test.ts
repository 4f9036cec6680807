import { expect, onTestFinished, test } from 'vitest';
import { limits } from '../../expr/scripts/realm';
import type { Database } from '../database';
import type { Documents } from '../documents';
import { Outbox } from '../saves/outbox';
import { Phone } from '../testing';
import { DesignViews } from './views';

const views_of = (structure: Documents) => new DesignViews(structure, new Outbox({ structure } as Database));

const by_status = 'function (doc) { emit(doc.status, doc._rev.slice(0, 1)); }';

test('only changed documents go through the function of a view again', async () => {
  const db = new new Phone('').Database('views');
  const put = (id: string, more = {}) => db.put({ _id: `work:${id}`, status: 'new', ...more });
  await db.put({ _id: '_design/work', views: { all: { map: by_status } } });
  const [first, second] = [await put('b'), await put('c')];
  const views = views_of(db);
  let read: string[] = [];
  const { allDocs } = db;
  db.allDocs = ((options: { keys?: string[] }) => {
    read.push(...(options.keys ?? []));
    return Reflect.apply(allDocs, db, [options]);
  }) as typeof allDocs;
  const rows = async () => {
    read = [];
    views.forget();
    return (await views.query('work/all')).map(({ id, key, value }) => [id.slice(5), key, value].join(' '));
  };
  expect(await rows()).toEqual(['b new 1', 'c new 1']);

  await put('a');
  await put('b', { _rev: first.rev, status: 'done' });
  expect(await rows()).toEqual(['a new 1', 'b done 2', 'c new 1']);
  expect(read).toEqual(['work:a', 'work:b']);

  await put('c', { _rev: second.rev, _deleted: true });
  expect([await rows(), read]).toEqual([['a new 1', 'b done 2'], []]);

  const design = await db.get('_design/work');
  await db.put({ ...design, views: { all: { map: 'function (doc) { emit(1, 1); }' } } });
  expect(await rows()).toEqual(['a 1 1', 'b 1 1']);
  await db.close();
});

test('finds done transactions whose photos are larger than the memory of the script engine', async () => {
  const db = new new Phone('').Database('photos');
  await db.put({
    _id: '_design/pending_transactions',
    views: { done_ids: { map: "function (doc) { if (doc.status === 'done') emit(null, doc); }" } },
  });
  const data = 'x'.repeat(12_000_000);
  const args = { values: { 1: { id: 1, name: 'Leak', photo: { name: 'leak.jpg', data } } } };
  for (const id of ['a', 'b', 'c']) await db.put({ _id: `pending_transactions:${id}`, status: 'done', args });
  const rows = await views_of(db).query('pending_transactions/done_ids');
  const kept = { values: { 1: { id: 1, name: 'Leak', photo: { name: 'leak.jpg' } } } };
  expect(rows.map(({ value }) => value)).toMatchObject([{ args: kept }, { args: kept }, { args: kept }]);
  await db.close();
});

test('reads more descriptions than the script engine can on a slow phone without a pause', async () => {
  const { time } = limits;
  onTestFinished(() => {
    limits.time = time;
  });
  // Twenty times what the engine needs for one portion, because other work may slow down this machine.
  limits.time = 1000;
  const db = new new Phone('').Database('slow');
  const slow =
    'function (doc) { const end = Date.now() + 1; while (Date.now() < end); emit(doc._id, null); }';
  await db.put({ _id: '_design/fields', views: { by_view: { map: slow } } });
  await db.bulkDocs(Array.from({ length: 2000 }, (_, at) => ({ _id: `fields:${at}` })));
  expect(await views_of(db).query('fields/by_view')).toHaveLength(2000);
  await db.close();
});
