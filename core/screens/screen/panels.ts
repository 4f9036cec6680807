/*
 * Decides what the right side of a screen shows and reads the rows for a record's log, notes and
 * attachments. Opening the knowledge panel first settles its mode, then sets the flags that close
 * the chat. Toggling and opening the metadata go through the screen's own methods. The task agent
 * outlives a change of mode or a closed panel, so the mode must not stay 'agent' once there is
 * none. The loaders for records take their ids from the screen and send nothing if there are none.
 */
import type { MetadataScope } from '../../fields/types';
import type { StoredRow } from '../../records/types';
import { ask_or_reject, list_of, object_with, or_empty } from '../../session/requests/reading';
import type { RequestArgs } from '../../session/types';
import type { Screen } from './screen';

const are_rows = or_empty(list_of(object_with<StoredRow>({})));

export type KnowledgeMode = 'dossier' | 'docs' | 'agent';

export interface MetadataOptions {
  /** Shows only the comments and attachments of this field. */
  field?: Pick<MetadataScope, 'id'>;
  /**
   * Used if no field is given. It becomes a filter with this id.
   */
  related_field?: number | string;
  /** Opens the form for a new comment or attachment. */
  create?: boolean;
}

/** Other names that fields use for some tabs. */
const TABS = new Map([
  ['notes', 'comments'],
  ['log', 'activity'],
]);

/** The chat and the knowledge panel take the same place, so opening one closes the other. */
export function open_right_panel(screen: Screen, which: 'chat' | 'knowledge' | false): void {
  // False closes both.
  screen.chat_open = which === 'chat';
  screen.knowledge_open = which === 'knowledge';
  screen.chat_back_to_record = false;
}

export function open_knowledge(screen: Screen, mode?: KnowledgeMode): void {
  const agent = screen.knowledge_agent;
  if (mode === 'agent') {
    // Without an agent there is nothing to show, so the panel isn't opened either.
    if (!agent) return;
    // If the agent is already showing, its back_mode stays. Otherwise it is set anew: docs if the
    // panel is open on docs, the default mode if the panel is closed.
    if (!(screen.knowledge_open && screen.knowledge_mode === 'agent')) {
      const back_mode =
        screen.knowledge_open && screen.knowledge_mode !== 'agent'
          ? screen.knowledge_mode
          : screen.default_knowledge_mode;
      screen.knowledge_agent = { ...agent, back_mode };
    }
    screen.knowledge_mode = 'agent';
    screen.knowledge_expanded = true;
  } else if (mode === 'dossier' || mode === 'docs') {
    if (screen.knowledge_mode === 'agent') screen.knowledge_docs_rev++;
    // Without a mode, the panel opens in the one it had last, except for 'agent' when the agent is
    // gone.
    screen.knowledge_mode = mode;
  } else if (screen.knowledge_mode === 'agent' && !agent) {
    screen.knowledge_mode = screen.default_knowledge_mode;
  }
  open_right_panel(screen, 'knowledge');
}

export function close_knowledge(screen: Screen): void {
  // Leaves the agent mode, so that opening the panel later without a mode doesn't bring the agent
  // back.
  if (screen.knowledge_mode === 'agent') {
    screen.knowledge_mode = screen.knowledge_agent?.back_mode || screen.default_knowledge_mode;
  }
  screen.knowledge_open = false;
  screen.knowledge_expanded = false;
  screen.clear_metadata_field_filter();
  screen.close_knowledge_record_agent();
}

export function toggle_knowledge(screen: Screen, mode?: KnowledgeMode): void {
  // Asking for another mode switches instead of closing: with docs open, 'dossier' shows the
  // dossier, and a second 'dossier' closes the panel.
  if (screen.knowledge_open && (!mode || mode === screen.knowledge_mode)) screen.close_knowledge();
  else screen.open_knowledge(mode || screen.default_knowledge_mode);
}

export function open_metadata(
  screen: Screen,
  tab: string | undefined,
  { field, related_field, create = false }: MetadataOptions,
): void {
  // 'log' becomes 'activity', while names that aren't in the map pass unchanged.
  screen.set_record_tab(TABS.get(tab || '') || tab);
  // Set on every call, so that the filter of a former field doesn't remain when none is given.
  screen.metadata_field_filter = field || (related_field ? { id: related_field } : false);
  screen.metadata_create_pending = create;
  screen.open_knowledge('dossier');
}

/** Rejects if the request fails, so that a failure doesn't look like an empty list. */
async function load_list(screen: Screen, path: string, args: RequestArgs = {}): Promise<StoredRow[]> {
  const rows = await ask_or_reject(screen.connection, path, args, are_rows, { insist: true });
  if (!rows) throw new Error(`${path} could not be read`);
  return rows;
}

export async function load_record_timeline(screen: Screen): Promise<StoredRow[]> {
  const origin_model_name = screen.metadata_origin_model_name;
  const ids = screen.metadata_record_ids;
  if (!origin_model_name || !ids.length) return [];
  const args = { origin_model_name, origin_ids: JSON.stringify(ids) };
  return load_list(screen, '/view/record_log_timeline', args);
}

export async function load_record_resources(screen: Screen, kind: 'notes' | 'list'): Promise<StoredRow[]> {
  const ids = screen.metadata_record_ids;
  // The ids go into the path as JSON: notes for records 4 and 9 on screen 12 are read from
  // /attachment/notes/12/[4,9].
  return ids.length ? load_list(screen, `/attachment/${kind}/${screen.id}/${JSON.stringify(ids)}`) : [];
}

export function load_note_categories(screen: Screen): Promise<StoredRow[]> {
  return load_list(screen, `/attachment/note_categories/${screen.id}`);
}
