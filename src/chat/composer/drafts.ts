import { useEffect, useRef } from 'react';
import type { Connection } from '../../../core';
import { is_session_over, type Owner, this_session } from '../../../core/session/session-owner';
import type { SurfaceController } from '../types';
import type { Chip } from './attachments';
import type { Mention } from './mentions';

export interface Draft {
  text: string;
  chips: readonly Chip[];
  mentions: readonly Mention[];
}

const nothing: Draft = { text: '', chips: [], mentions: [] };

/** By conversation. They end with their session: the next one may be another person's. */
const kept = new WeakMap<Connection, { session: Owner; drafts: Map<string, Draft> }>();

function drafts_of(connection: Connection): Map<string, Draft> {
  let own = kept.get(connection);
  if (!own || is_session_over(own.session))
    kept.set(connection, (own = { session: this_session(connection), drafts: new Map() }));
  return own.drafts;
}

const conversation_of = ({ active_session_uuid, session_uuid }: SurfaceController) =>
  active_session_uuid ?? session_uuid ?? undefined;

/**
 * What was being written when the conversation was left. `read` tells what is in the composer when it goes: a
 * conversation that was just begun is known by its id only then.
 */
export function useDraft(controller: SurfaceController, read: () => Draft): Draft {
  const conversation = useRef(conversation_of(controller));
  const { current: first } = useRef(
    (conversation.current && drafts_of(controller.connection).get(conversation.current)) || nothing,
  );
  const latest = useRef(read);
  latest.current = read;
  // The controller may show another conversation by the time the composer goes.
  useEffect(() => {
    conversation.current ??= conversation_of(controller);
  });
  useEffect(() => {
    const drafts = drafts_of(controller.connection);
    return () => {
      if (!conversation.current) return;
      const draft = latest.current();
      if (draft.text || draft.chips.length) drafts.set(conversation.current, draft);
      else drafts.delete(conversation.current);
    };
  }, [controller]);
  return first;
}
