import { memo, useMemo } from 'react';
import { StyleSheet, View } from 'react-native';
import {
  type ChatDisplayItem,
  type ConversationEntry,
  groupChatEntries,
  groupTurnActivity,
} from '../../../core';
import { Boundary } from '../../../core/providers/boundary';
import { spacing, typography, useTokens } from '../../ui';
import { DelegationGroup, type TranscriptProps } from '../activity/delegation';
import { FeedbackChatEntry, FeedbackTurnGroup } from '../activity/feedback';
import { useActivityLevel } from '../activity/level';
import { NarrationEntry, SystemLine } from '../activity/narration';
import type { ActivityLevel } from '../activity/texts';
import { TurnActivityBlock } from '../activity/turn-block';
import { PlainText } from '../long-text';
import type { EntryProps } from '../types';
import { useChatCopy } from '../use-chat-copy';
import { beside } from './beside';
import { DefaultChatEntry } from './default-entry';

interface ChatEntryProps extends EntryProps {
  entry: ChatDisplayItem;
  defaultLevel?: ActivityLevel;
  onLevelChange?: (level: ActivityLevel) => void;
  /** True while the agent still works on this item. */
  running?: boolean;
}

function Item({ entry, defaultLevel, onLevelChange, running, ...common }: ChatEntryProps) {
  switch (entry.type) {
    case 'turn_activity':
      return <TurnActivityBlock {...{ entry, defaultLevel, onLevelChange }} running={!!running} />;
    case 'narration':
      return <NarrationEntry entry={entry} {...common} />;
    case 'system_line':
      return <SystemLine entry={entry} />;
    case 'feedback_group':
      return <FeedbackTurnGroup entry={entry} {...common} />;
    case 'delegation_group':
      return <DelegationGroup entry={entry} Transcript={EntryList} {...common} />;
    case 'feedback':
      return <FeedbackChatEntry entry={entry} {...common} />;
    default:
      return <DefaultChatEntry entry={entry} {...common} />;
  }
}

/** The plain text of an item that failed to draw. */
function PlainEntry({ entry }: { entry: ChatDisplayItem }) {
  const { colors } = useTokens();
  const { content, thought, summary } = entry as ConversationEntry;
  return (
    <PlainText
      text={[content, thought, summary].find(text => typeof text === 'string' && text) ?? '…'}
      style={[typography.body, { color: colors.text.secondary }]}
    />
  );
}

/** One item of a transcript. If it fails to draw, the other items and the text in the composer stay. */
export const ChatEntry = memo((props: ChatEntryProps) => (
  <Boundary subject={props.entry} instead={() => <PlainEntry entry={props.entry} />}>
    <Item {...props} />
  </Boundary>
));

export const item_key = (item: ChatDisplayItem, place: number) =>
  item.group_key ?? ('id' in item && item.id ? item.id : String(place));

interface EntryListProps extends TranscriptProps {
  activityGrouping?: boolean;
  /** A fixed level, in place of the one that the user has chosen. */
  activityLevel?: ActivityLevel;
  /** True while the agent works on the last item. */
  busy?: boolean;
}

/** A complete transcript inside another panel, with the oldest entry first. */
export function EntryList({
  entries,
  activityGrouping = true,
  activityLevel,
  busy,
  ...common
}: EntryListProps) {
  const [defaultLevel, onLevelChange] = useActivityLevel(activityLevel);
  const copyToClipboard = useChatCopy();
  const items = useMemo(() => {
    const grouped = groupChatEntries(entries);
    return activityGrouping ? groupTurnActivity(grouped) : grouped;
  }, [entries, activityGrouping]);
  return (
    <View style={styles.list}>
      {items.map((entry, index) => (
        <ChatEntry
          key={item_key(entry, index)}
          {...{ entry, copyToClipboard, defaultLevel, onLevelChange }}
          {...common}
          {...beside(items, index, 1)}
          running={!!busy && index === items.length - 1}
        />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({ list: { gap: spacing.lg } });
