/*
 * Plays forty random steps on one workflow and checks after each step that the diagram is still
 * consistent. The steps edit, drag, delete, save and reload, or make requests slow or lose them.
 * Some saves run on while later steps edit the same rows. At the end the faults are cleared, a
 * last save must succeed, and a newly opened editor must draw the same diagram as the used one.
 */
import { expect, test } from 'vitest';
import { Dice } from '../../../devserver/data/seeding';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import '../../web';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import type { WorkflowEditorScreen } from './workflow-editor';

with_server();

async function open(id: number): Promise<WorkflowEditorScreen> {
  const search: any = { current_search: [['id', '=', id]] };
  const group = new ScreenGroup(connection);
  const editor = await open_view<WorkflowEditorScreen>(connection, 340, search, {}, group);
  await until(() => editor.nodes.length, 'the nodes');
  await quiet(editor);
  return editor;
}
/**
 * Waits until each list has its actions and either a search, a change or some records. Only then
 * is it worth waiting for the list to settle, because one that hasn't begun to load has nothing to
 * wait for.
 */
async function quiet(editor: WorkflowEditorScreen) {
  for (const field of [editor.nodes_field!, editor.transitions_field!]) {
    const list = () => field.screen!;
    // Unsaved rows are kept without a search, also once they have been saved.
    const has_rows = () => list().running_search || list().data._changed || list().data.records.length;
    await until(() => list()?.delete_action && has_rows());
    await settled(list());
  }
}

/**
 * Uses labels instead of ids and sorts both lists, so that only the content counts. The default
 * sort compares text, in which all positions read alike, so the labels decide the order.
 */
function drawing({ nodes, transitions }: WorkflowEditorScreen) {
  const name = (id?: string) => nodes.find(node => node.id === id)?.data.label;
  return {
    nodes: nodes.map(({ data, parentId, position }) => [data.label, name(parentId), position]).sort(),
    edges: transitions.map(({ source, target }) => [name(source), name(target)]).sort(),
  };
}

test.each([1, 3, 39, 50])(
  'random edits, saves and lost answers leave the same diagram on screen and server, seed %i',
  async seed => {
    const dice = new Dice(seed);
    const editor = await open(1);
    let count = 0;
    const node = () => dice.pick(editor.nodes);
    const confirm = async () => {
      const dialog = connection.notifications.dialog_queue.at(-1)!;
      await dialog.callbackWrapper(dialog.actions.at(-1)!.callback);
    };
    const save = async () => {
      const saved = await editor.save_active_record({ with_childs: true });
      await quiet(editor);
      return saved;
    };
    // Saves that were started without waiting. A reload and the final check wait for them first.
    const running: Promise<unknown>[] = [];
    const steps: (() => unknown)[] = [
      () => editor.add_node({ name: `Node ${++count}`, type: 'state' }),
      () => editor.add_node({ name: `Loop ${++count}`, type: 'for_each' }),
      () => editor.set_nodes(editor.nodes.map(each => ({ ...each, selected: dice.chance(0.2) }))),
      () => editor.add_transition({ source: node().id, target: node().id }),
      () => editor.add_transition({ source: node().id, target: node().id }),
      () => {
        const moved = node();
        // The empty object gives the pick a choice even when the node has no targets. It has no
        // action, and neither has a disabled target, so the step then changes nothing.
        const option = dice.pick([...editor.get_node_container_targets(moved), {}]) as any;
        option.action?.();
      },
      () => {
        const { id } = node();
        const position = { x: dice.number(0, 500), y: dice.number(0, 500) };
        editor.set_nodes(editor.nodes.map(each => (each.id === id ? { ...each, position } : each)));
        editor.handle_node_drag_stop(id);
      },
      () => editor.update_node(node(), { label: `Named ${++count}` }),
      async () => {
        // At least three nodes remain, so that later steps have some to pick.
        if (editor.nodes.length < 4) return;
        await editor.delete_node(node());
        await confirm();
      },
      async () => {
        // The form is locked during a save.
        await Promise.all(running);
        await editor.do_search({ current_search: [['id', '=', 1]] });
        await quiet(editor);
      },
      save,
      () => {
        // The delay keeps the save under way while the next steps run.
        server.world.faults.add({ path: '/data/*', delay: dice.number(1, 40), times: 2 });
        running.push(editor.save_active_record({ with_childs: true }));
      },
      () => new Promise(done => setTimeout(done, dice.number(1, 30))),
      async () => {
        server.world.faults.add({ path: '/data/save', drop: dice.pick(['before', 'after']), times: 1 });
        await save();
        server.world.faults.clear();
      },
    ];
    const done: string[] = [];
    for (let turn = 0; turn < 40; turn++) {
      const step = dice.pick(steps);
      // The numbers of the steps so far become the message of a failed check, which shows the path
      // that led to it.
      done.push(String(steps.indexOf(step)));
      await step();
      const { nodes, transitions } = editor;
      const by_id = new Map(nodes.map(each => [each.id, each]));
      // Ids must be unique, a parent must be an existing loop, and both ends of a transition must
      // exist and lie in the same loop or both at the top level.
      const wrong = [
        ...(by_id.size === nodes.length ? [] : ['two nodes have one id']),
        ...nodes.flatMap(({ parentId }) =>
          parentId && by_id.get(parentId)?.type !== 'for_each' ? `no loop ${parentId}` : [],
        ),
        ...transitions.flatMap(({ source, target }) =>
          by_id.has(source) &&
          by_id.has(target) &&
          by_id.get(source)!.parentId === by_id.get(target)!.parentId
            ? []
            : `a transition from ${source} to ${target}`,
        ),
      ];
      expect(wrong, done.join(' ')).toEqual([]);
    }
    // No fault may be left for the last save, as it has to reach the server.
    await Promise.all(running);
    server.world.faults.clear();
    await quiet(editor);
    expect(await save(), done.join(' ')).toBeTruthy();
    expect(drawing(await open(1)), done.join(' ')).toEqual(drawing(editor));
  },
);
