/*
 * Draws a foldable card for work handed to a teammate. One hook supplies a live summary and a done
 * flag, which feed the header, the state icon and the lines under a folded card. Unfolding the
 * card hands the child session's id to a second hook, which supplies the transcript. `body` then
 * chooses between that transcript and the entries that came with the item, followed by a note on
 * waiting, failure or absence. The transcript component arrives as a prop and gets the same fetch
 * functions as the card.
 */
import { type ComponentType, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { ConversationEntry, DelegationGroup as DelegationItem } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Icon, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { NotUpToDate } from '../not-up-to-date';
import { mono, Pill, Spinner } from '../parts';
import type { EntryProps } from '../types';
import { Thought } from './feedback';
import { delegationHeaderText, delegationLiveLine, plural } from './texts';
import { useLiveActivity, useSessionTranscript } from './use-delegation';

/**
 * The copy function is left out, so the card hands none to the nested transcript.
 */
export type TranscriptProps = Omit<EntryProps, 'copyToClipboard'> & {
  entries: readonly ConversationEntry[];
};

interface DelegationGroupProps extends EntryProps {
  entry: DelegationItem;
  /** Draws the teammate's messages. It is a prop, because importing it here would be a cycle. */
  Transcript: ComponentType<TranscriptProps>;
}

/** A card for work that an agent has handed to a teammate. It unfolds the teammate's messages. */
export function DelegationGroup({ entry, Transcript, ...common }: DelegationGroupProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const [expanded, set_expanded] = useState(false);
  const { child_session_uuid, is_done, is_error } = entry;
  const inner = entry.inner_entries ?? [];
  const { fetchSession, fetchSessionEvents, planModeActive, onEntryClick } = common;
  const { summary, done } = useLiveActivity(entry, fetchSessionEvents);
  // The id is passed only while the card is open; folded, the hook gets null instead. The last
  // argument stays true until the live summary reports the work as done.
  const { entries, loading, failed, read_again } = useSessionTranscript(
    expanded ? child_session_uuid : null,
    fetchSession,
    !done,
  );
  // An error on the entry counts at once. An error in the summary counts only once the summary has
  // settled, and only while the entry itself isn't done: with `is_done` true and `is_error` false,
  // `summary.error` is ignored.
  const went_wrong = is_error || (!is_done && summary.settled && summary.error);
  const expandable = inner.length > 0 || !!child_session_uuid;
  const live_line = delegationLiveLine(summary, done, translate);
  // Dropped once done, as is the live line, so a finished card folds down to its header.
  const thought = done ? null : summary.last_thought;
  // Work that goes on without entries counts as waiting even when nothing is loading. A failure
  // ends that, so the retry note can show, unless a new read is loading.
  const waiting = loading || (!done && !entries?.length && !failed);
  const muted = { color: colors.text.muted };

  function body() {
    // Entries that were read before stay visible after a failed read, with the retry note above
    // them.
    if (entries?.length)
      return (
        <>
          {failed ? <NotUpToDate onPress={read_again} /> : null}
          <Transcript {...{ entries, fetchSession, fetchSessionEvents, planModeActive, onEntryClick }} />
        </>
      );
    // Without a transcript, the thoughts of the inner entries stand in. Below them comes one note
    // at most, tested in the order waiting, failed, gone. The last needs `entries` to be an empty
    // list: if it is null or undefined, nothing was read and no claim is made.
    return (
      <>
        {inner.map((row, place) => (
          <Thought key={row.id ?? place} text={row.thought} />
        ))}
        {waiting ? (
          <View style={styles.line}>
            <Spinner size={14} />
            <Text style={[typography.labelSmall, muted]}>
              {translate(done ? 'Loading full transcript…' : 'Waiting for teammate…')}
            </Text>
          </View>
        ) : failed ? (
          <NotUpToDate missing onPress={read_again} />
        ) : entries ? (
          <Text style={[styles.gone, muted]}>
            {translate(
              inner.length ? 'Full transcript no longer available.' : 'Transcript no longer available.',
            )}
          </Text>
        ) : null}
      </>
    );
  }

  // The error icon is tested before the check mark, so work that is done but failed shows the
  // error.
  return (
    <View style={[styles.card, { borderColor: colors.border.default }]}>
      <Pressable
        role="button"
        aria-expanded={expanded}
        disabled={!expandable}
        onPress={() => set_expanded(!expanded)}
        style={styles.head}
      >
        <View style={styles.titles}>
          <Pill bg={colors.state.info.bg} fg={colors.state.info.fg}>
            {translate('SUBAGENT')}
          </Pill>
          <Text numberOfLines={1} style={[styles.title, { color: colors.text.secondary }]}>
            {delegationHeaderText(entry.teammate_name, { isDone: done, isError: went_wrong }, translate)}
          </Text>
        </View>
        {done && summary.steps ? (
          <Text style={[typography.caption, muted]}>{plural(summary.steps, 'step', translate)}</Text>
        ) : null}
        {went_wrong ? (
          <Icon name="error-outline" size={16} color={colors.state.error.border} />
        ) : done ? (
          <Icon name="check" size={16} color={colors.state.success.border} />
        ) : (
          <Spinner />
        )}
        {expandable ? (
          <Icon name={expanded ? 'expand-more' : 'chevron-right'} size={18} color={colors.text.muted} />
        ) : null}
      </Pressable>
      {!expanded && (live_line || thought) ? (
        <View style={styles.live}>
          {live_line ? (
            <Text numberOfLines={1} style={[styles.mono, muted]}>
              {live_line}
            </Text>
          ) : null}
          {thought ? (
            <Text numberOfLines={2} style={[typography.labelSmall, muted]}>
              {thought}
            </Text>
          ) : null}
        </View>
      ) : null}
      {expanded ? <View style={[styles.body, { borderColor: colors.border.subtle }]}>{body()}</View> : null}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { borderWidth: 1, borderRadius: radii.md },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 44,
    paddingHorizontal: spacing.md,
    paddingVertical: spacing.sm,
  },
  titles: { flex: 1, alignItems: 'flex-start', gap: 2 },
  title: { ...typography.label },
  live: { paddingHorizontal: spacing.md, paddingBottom: spacing.sm, gap: spacing.xs },
  mono: { fontFamily: mono, fontSize: 12, lineHeight: 17 },
  body: { borderTopWidth: 1, padding: spacing.md, gap: spacing.sm },
  line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  gone: { ...typography.labelSmall, fontStyle: 'italic' },
});
