/*
 * Drives the App Center screen against a simulated server, from loading the apps to staging,
 * committing, merging and installing. Faults and delays set on that server show what the screen
 * keeps or drops when answers come late, get lost or are refused. Expectations read both the
 * screen's state and the server's own apps, so a step counts only if it has arrived there.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import { requests } from '../testing';
import type { AppManagerScreen } from './app-manager';
import { actionLabel, completenessMessage } from './apps';

with_server('rita@example.com');
// Fake timers left on would stall later tests that wait for delayed answers.
afterEach(() => void vi.useRealTimers());

/**
 * App 1 is "Trading" with record 2, and app 2 is "Field visits" with record 3. The contents are
 * read and changed directly, which stands for work done outside the screen.
 */
const app = (index: number) => server.world.apps[index]!;
const trading = () => app(1).uuid;
const visits = () => app(2).uuid;

/**
 * Opening the view only starts the loading. The first app's completeness report comes last in that
 * chain, so once it is there, the list and the detail are loaded too.
 */
async function open_center(): Promise<AppManagerScreen> {
  const center = await open_view<AppManagerScreen>(connection, 310);
  await until(() => center.completeness?.report, 'the first app');
  return center;
}
/**
 * Causes a conflict: a new version is fetched, then the same record is changed locally.
 * applyUpdate therefore ends with an open merge dialog instead of a finished update.
 */
async function merge_dialog(center: AppManagerScreen) {
  await center.pull(trading());
  app(1).contents['Sales list'] = 'number, state';
  await center.applyUpdate(trading());
}

test('an app can be staged, committed and pushed, and an update with a conflict can be merged', async () => {
  const center = await open_center();
  expect([center.selectedUuid, center.active_record && center.active_record.id, center.model]).toEqual([
    trading(),
    2,
    'portal.role.template',
  ]);
  // Staging without local changes is no failure, so the toast has no error tone.
  await center.updateFromLocal(trading());
  expect([center.toast, center.toastTone]).toEqual(['No local changes detected — nothing to stage', null]);

  app(1).contents['Sales list'] = 'number, state';
  await center.updateFromLocal(trading());
  expect([center.activeTab, center.detail!.versions![0]!.state]).toEqual(['versions', 'draft']);
  const [draft] = center.detail!.versions!;
  center.toggleVersion(draft!.uuid);
  // The entry is the text "loading" until the answer arrives, so waiting for any value would end
  // too early.
  await until(() => Array.isArray(center.changelogDetails[draft!.uuid]));
  expect(center.changelogDetails[draft!.uuid]).toMatchObject([{ record: 'Sales list' }]);

  center.openFinalize();
  // A message of blanks is refused. The dialog stays open with its settings, and the failed step
  // is remembered, which is what getHelp then quotes to the agent.
  center.setCommitMessage('  ');
  await center.submitFinalize(trading());
  expect([center.acModal, center.toast, center.lastError]).toMatchObject([
    { type: 'finalize', push: true },
    'A version needs a message',
    { action: 'Commit', error: 'A version needs a message' },
  ]);
  expect(await center.getHelp()).toBe('sent');
  expect(center.agent_prompt_request?.text).toContain('action "Commit" failed on the app "Trading" with:');
  center.setCommitMessage('States in the list');
  await center.submitFinalize(trading());
  expect([center.acModal, center.toast, center.busy]).toEqual([null, 'Committed & pushed', false]);

  await center.pull(trading());
  expect(center.toast).toBe(
    'Fetched — review the new version below, then Apply update to bring it into the records authored here',
  );
  await center.applyUpdate(trading());
  expect(center.acModal).toMatchObject({ type: 'merge', conflicts: [{ id: 'Sales list' }], resolutions: {} });
  // "ours" keeps the local "number, state" of the conflicting record, while the discount rule,
  // which has no conflict, still arrives with the update.
  center.setResolution('Sales list', 'ours');
  await center.submitMerge(trading());
  expect([center.acModal, center.toast, app(1).contents]).toEqual([
    null,
    'Update applied',
    { 'Sales list': 'number, state', 'Discount rule': '7 %' },
  ]);
});

test('late answers and dialogs of one app never show in another', async () => {
  const center = await open_center();
  await merge_dialog(center);
  expect(center.acModal?.type).toBe('merge');
  // The delay lets the detail of "Trading" arrive after the user has turned to "Field visits",
  // where it must be dropped.
  server.world.faults.add({ path: `/app_center/apps/${trading()}`, delay: 80, times: 1 });
  const late = center.loadDetail(trading());
  await center.selectApp(visits());
  expect(center.acModal).toBe(null);
  await late;
  expect([center.detail?.name, center.active_record && center.active_record.id]).toEqual(['Field visits', 3]);

  // The update of one app is answered while the other app is shown.
  server.world.faults.add({ path: '*/apply_update', delay: 80, times: 1 });
  await center.selectApp(trading());
  const applied = center.applyUpdate(trading());
  await center.selectApp(visits());
  await applied;
  expect([center.acModal, center.detail?.name]).toEqual([null, 'Field visits']);
  await center.selectApp(trading());
  // The merge dialog is open for "Trading". Submitting it with the id of another app must neither
  // send a resolution nor close the dialog.
  await center.resumeMerge(trading());
  await center.submitMerge(visits());
  expect([center.acModal?.type, requests('/resolve')]).toEqual(['merge', []]);
});

test('a failed load keeps the apps and details that are shown', async () => {
  const center = await open_center();
  const { apps, detail } = center;
  // Covers a refusal with a message, a server error, a lost connection and a page instead of data.
  // The faults have no limit on their number, so they are cleared before the next round.
  for (const fault of [{ error: 'Not now' }, { status: 500 }, { drop: true }, { html: '<h1>Sign in</h1>' }]) {
    server.world.faults.add({ path: '/app_center/*', ...fault });
    await center.loadApps();
    await center.loadDetail(trading());
    expect([center.apps, center.detail]).toEqual([apps, detail]);
    expect([center.appsError, center.detailError, center.appsLoading]).toEqual([
      expect.any(String),
      expect.any(String),
      false,
    ]);
    server.world.faults.clear();
  }
});

// `before` isn't part of the case's fault: it is split off below and selects the expected outcome.
// With an answer dropped afterwards, the app turns out to be installed, so the step counts as
// done; in the other case it doesn't.
test.each([{ drop: 'after' as const }, { html: '<h1>Sign in</h1>', before: true }])(
  'after a lost answer the state of the app tells whether the installation succeeded: %j',
  async ({ before, ...fault }) => {
    const center = await open_center();
    server.world.faults.add({ path: '*/install', times: 1, ...fault });
    await center.install(trading());
    expect([center.toast, center.lastError]).toEqual(
      before
        ? ['Could not reach the server — try again', { action: 'Install', error: center.toast }]
        : ['Installed Trading', null],
    );
  },
);

test('saving the notes does not overwrite a message that is still being saved', async () => {
  const center = await open_center();
  await center.startVcs(visits());
  await center.selectApp(visits());
  // The message is still on its way for 50 ms when the notes are saved. As the notes are sent
  // along with a message, they must carry the new one.
  server.world.faults.add({ path: '*/draft_message', delay: 50, times: 1 });
  await Promise.all([
    center.saveDraftMessage(visits(), 'For the road'),
    center.saveDraftNotes(visits(), 'Works on phones'),
  ]);
  expect(app(2).draft).toMatchObject({ message: 'For the road', description: 'Works on phones' });
});

test('the commit dialog starts with the texts typed last, saved or not', async () => {
  const center = await open_center();
  await center.startVcs(visits());
  await center.selectApp(visits());
  // The message isn't saved here, but its text must survive: the dialog shows it, and the next
  // save, that of the notes, delivers both.
  server.world.faults.add({ path: '*/draft_message', status: 500, times: 1 });
  await center.saveDraftMessage(visits(), 'For the road');
  const saved = center.saveDraftNotes(visits(), 'Works on phones');
  center.openFinalize();
  expect(center.acModal).toMatchObject({ message: 'For the road', notes: 'Works on phones' });
  await saved;
  expect(app(2).draft).toMatchObject({ message: 'For the road', description: 'Works on phones' });
});

test('a late refusal of an old token does not end the next session', async () => {
  const center = await open_center();
  // The push is held until another user has logged in. Its 401 then concerns the former token, so
  // the new session must stay logged in.
  const push = server.world.faults.hold({ path: '*/push', status: 401 });
  const pushed = center.push(trading());
  await push.ready;
  connection.logout();
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  push.release();
  await pushed;
  expect(connection.status).toBe(true);
});

test('extra records of an app can be previewed, added and removed', async () => {
  const center = await open_center();
  expect(await center.previewExtra('nothing', [])).toEqual({ error: 'There is no model nothing' });
  expect(await center.addExtra(trading(), 'party', [])).toBe(true);
  expect(center.detail?.extra_records).toMatchObject([{ model_name: 'party' }]);
  await center.deleteExtra(trading(), 1);
  expect(center.detail?.extra_records).toEqual([]);
  // The entry is already gone, so the second removal is refused and the server's words appear in
  // the toast.
  await center.deleteExtra(trading(), 1);
  expect(center.toast).toBe('Could not remove it: No such entry');
});

test('a new toast stays for its full time', async () => {
  const center = await open_center();
  vi.useFakeTimers();
  center.setToast('Done');
  vi.advanceTimersByTime(2000);
  // The first toast would end at 2600 ms, just 600 ms into this one, so its timer must not hide
  // the new text. An error lasts 8000 ms: it is still there after 7900 and gone after 8100.
  center.setToast('Failed', 'error');
  vi.advanceTimersByTime(7900);
  expect([center.toast, center.toastTone]).toEqual(['Failed', 'error']);
  vi.advanceTimersByTime(200);
  expect([center.toast, center.toastTone]).toEqual([null, null]);
});

test('questions to the agent name the step or the findings', () => {
  // A step without wording of its own is named after the last part of its path, with spaces for
  // underscores.
  expect([actionLabel('/a/merge_all/'), actionLabel('/a/start_vcs')]).toEqual([
    'merge all',
    'Prepare version 1',
  ]);
  const findings = [
    { kind: 'view', name: 'Discounts', evidence: [{ where: 'Rule' }], fix: { text: 'Pack it.' } },
  ];
  const report = { findings, hardcoded_ids: [{ where: 'a.py' }], filter_bars: [{ name: 'Sales' }] };
  expect(
    completenessMessage('Trading', report),
  ).toBe(`The App Center says the app "Trading" may be incomplete:

- view "Discounts" (Rule): Pack it.
- 1 hard-coded workflow id(s) in the code (e.g. a.py)
- Filter bar of "Sales": 

Check these and tell me what to pack, depend on or fix.`);
});
