/*
 * Two hooks follow another session through reader functions that the caller passes in. The first
 * gathers events step by step, asking from the last cursor and folding each answer into the
 * activity it holds; the second replaces the whole transcript with each good answer. Both work
 * while the screen has focus and a reader exists, and both drop answers that arrive after their
 * effect has ended.
 */
import { useIsFocused } from '@react-navigation/native';
import { useEffect, useRef, useState } from 'react';
import {
  type ConversationEntry,
  type DelegationActivity,
  type DelegationGroup,
  reduceDelegationActivity,
  summarizeDelegationActivity,
} from '../../../core';
import { as_followed } from '../../../core/agents/sessions';
import { one_at_a_time } from '../../../core/session/requests/background';
import { in_foreground, poll_in_foreground } from '../../host/app-state';
import type { SessionReaders } from '../types';

/** Milliseconds between two polls. */
const pace = 3000;

/** Polls a teammate's session until its work is done, so that its card can show the progress. */
export function useLiveActivity(
  { child_session_uuid, events_since, is_done }: DelegationGroup,
  fetchSessionEvents: SessionReaders['fetchSessionEvents'],
) {
  const [activity, set_activity] = useState<DelegationActivity>();
  // The effect doesn't restart when new activity arrives, so its poll would see an old `activity`.
  // This ref gives it the newest cursor.
  const latest = useRef(activity);
  const read = useRef(fetchSessionEvents);
  read.current = fetchSessionEvents;
  const summary = summarizeDelegationActivity(activity);
  const done = is_done || summary.settled;
  const focused = useIsFocused();
  // The effects depend on this flag, not on the function. A caller that passes a new function at
  // each render thus doesn't restart the polling, and the ref above still supplies the newest one.
  const can_read = focused && !!fetchSessionEvents;

  useEffect(() => {
    if (done || !child_session_uuid || !can_read) return;
    let ended = false;
    const poll = one_at_a_time(async () => {
      if (!in_foreground()) return;
      const answer = await read.current?.(child_session_uuid, latest.current?.cursor ?? events_since);
      if (ended) return;
      const before = latest.current;
      const next = reduceDelegationActivity(before, (answer || undefined)?.events);
      // The same object means that nothing changed, so no render is needed.
      if (next === before) return;
      latest.current = next;
      set_activity(next);
    });
    poll();
    const timer = setInterval(poll, pace);
    return () => {
      ended = true;
      clearInterval(timer);
    };
  }, [done, child_session_uuid, events_since, can_read]);

  return { summary, done };
}

interface LoadedTranscript {
  entries?: readonly ConversationEntry[];
  loading: boolean;
  failed: boolean;
  /** Loads the transcript again after a failure. */
  read_again(): void;
}

/** Loads the transcript of another session, and polls it while `live`. Without a `uuid` it loads nothing. */
export function useSessionTranscript(
  uuid: string | null | undefined,
  fetchSession: SessionReaders['fetchSession'],
  live: boolean,
): LoadedTranscript {
  const [tries, set_tries] = useState(0);
  // `tries` is a dependency of the effect below, so raising it runs the load again.
  const read_again = () => set_tries(tries + 1);
  const [loaded, set_loaded] = useState<Omit<LoadedTranscript, 'read_again'> & { uuid?: string | null }>({
    loading: false,
    failed: false,
  });
  const read = useRef(fetchSession);
  read.current = fetchSession;
  const focused = useIsFocused();
  const can_read = focused && !!fetchSession;

  useEffect(() => {
    if (!uuid || !can_read) return;
    let ended = false;
    set_loaded(before => {
      // Entries survive a reload of the same session, which then shows no loading state. Those of
      // another session are dropped.
      const entries = before.uuid === uuid ? before.entries : undefined;
      return { uuid, entries, loading: !entries, failed: false };
    });
    async function load() {
      const answer = await read.current?.(uuid!).catch(() => undefined);
      if (ended) return;
      // After a failed load, keep the entries that are shown: the conversation isn't empty.
      set_loaded(({ entries }) =>
        !answer
          ? { uuid, entries, loading: false, failed: true }
          : {
              uuid,
              entries: as_followed(answer),
              loading: false,
              failed: false,
            },
      );
    }
    const stop = poll_in_foreground(one_at_a_time(load), live ? pace : undefined);
    return () => {
      ended = true;
      stop();
    };
  }, [uuid, can_read, live, tries]);

  // Just after `uuid` changes, the effect hasn't run yet and `loaded` still belongs to the former
  // session. Such a render reports loading instead of showing the wrong transcript.
  if (!uuid || !can_read || loaded.uuid === uuid) return { ...loaded, read_again };
  return { loading: true, failed: false, read_again };
}
