import { memo, useMemo } from 'react';
import { StyleSheet, View } from 'react-native';
import {
  type ChatDisplayItem,
  type ConversationEntry,
  groupChatEntries,
  groupTurnActivity,
} from '../../../core';
import { Boundary } from '../../../core/session/boundary';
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
  /** The agent is still at work on this item. */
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

/** The text of an item that can't be drawn. */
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

/** One item of a transcript. One that fails leaves the others, and what is being typed, as they are. */
export const ChatEntry = memo((props: ChatEntryProps) => (
  <Boundary subject={props.entry} instead={() => <PlainEntry entry={props.entry} />}>
    <Item {...props} />
  </Boundary>
));

export const item_key = (item: ChatDisplayItem, place: number) =>
  item.group_key ?? ('id' in item && item.id ? item.id : String(place));

interface EntryListProps extends TranscriptProps {
  activityGrouping?: boolean;
  /** A fixed one, in place of the one that the user chose. */
  activityLevel?: ActivityLevel;
  /** The last item is still being worked on. */
  busy?: boolean;
}

/** A whole transcript inside another panel, oldest first. */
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
