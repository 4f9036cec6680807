/*
 * Builds the context menu of a node in the workflow diagram. The entries are worked out from the
 * editor's present nodes and transitions, and their actions hand the change back to the editor. A
 * move that transitions forbid stays listed but disabled, with the reason as its title.
 */
import type { ContextMenuOption } from '../../fields/types';
import { type DiagramNode, names_of } from './diagram';
import type { WorkflowEditorScreen } from './workflow-editor';

/**
 * A trigger gets no targets, so its menu has no "Move to" entry.
 */
export function loops_to_move_to(editor: WorkflowEditorScreen, node: DiagramNode): ContextMenuOption[] {
  if (node.type === 'trigger') return [];
  const option = (label: string, icon: string, loop?: DiagramNode): ContextMenuOption => {
    const crossing = editor._transitions_crossing_after_move(node, loop?.id);
    const entry = { label, icon: { name: icon } };
    if (!crossing.length) return { ...entry, action: () => editor.move_node_to_loop(node, loop) };
    const title = `Remove the transition(s) to ${names_of(crossing)} first — they would cross the for-each boundary.`;
    return { ...entry, disabled: true, title };
  };
  // Leaves out the loop that already holds the node, and also the node itself and the loops inside
  // it, because moving a loop into those would make a cycle of parents.
  const loops = editor.nodes.filter(
    loop =>
      loop.type === 'for_each' && loop.id !== node.parentId && !editor._is_self_or_descendant(loop, node),
  );
  return [
    ...(node.parentId ? [option('Top level', 'corner-left-up')] : []),
    ...loops.map(loop => option(loop.data.label || 'For Each', 'move', loop)),
  ];
}

export function options_of(
  editor: WorkflowEditorScreen,
  node: DiagramNode | false | null | undefined,
): ContextMenuOption[] {
  if (!node || editor.readonly) return [];
  const children = loops_to_move_to(editor, node);
  const { x, y } = node.position;
  // Runs when "Edit" is chosen, not when the menu is built, so it reads the event that is current
  // at that moment.
  const event = () => {
    const handler = editor.group.context_menu_handler;
    return (handler && handler.current_event) || false;
  };
  return [
    {
      label: 'Edit',
      icon: { name: 'pencil' },
      action: () => editor.open_node_form(false, node.data.record, event()),
    },
    {
      label: 'Duplicate',
      icon: { name: 'copy' },
      action: () => editor.duplicate_node(node, { x: x + 50, y: y + 50 }),
    },
    { label: 'Delete', icon: { name: 'trash' }, action: () => editor.delete_node(node) },
    ...(children.length ? [{ label: 'Move to', icon: { name: 'move' }, children }] : []),
  ];
}
