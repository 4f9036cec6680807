/*
 * Draws two lists for the composer: the files chosen for the next message and the suggestions for
 * a mention. Neither changes the draft itself; presses go back to the caller through callbacks,
 * with the file or the suggestion as the argument. Both lists draw nothing when they are empty, so
 * they take no space.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import type { DraftFile, MentionSuggestion } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import {
  elevation,
  Icon,
  IconButton,
  radii,
  ScrollView,
  spacing,
  to_edge,
  typography,
  useTokens,
} from '../../ui';
import { Pressable } from '../../ui/pressable';
import { Spinner } from '../parts';

/**
 * `AttachmentChips` takes the same callbacks without `file` and hands them on to every chip.
 */
interface ChipProps {
  file: DraftFile;
  onRetry: (file: DraftFile) => void;
  onRemove: (file: DraftFile) => void;
}

/**
 * An observer of its own, because the state of an upload is read here and not in
 * `AttachmentChips`. A chip can so be drawn again without its list.
 */
const FileChip = observer(({ file, onRetry, onRemove }: ChipProps) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  // `error` is text to translate, and its presence also switches the colors, the role and the
  // layout. `source` is what an upload reads from, so the retry button needs both: a failure and
  // something to send again.
  const { name, uploading, error, source } = file;
  const { bg, fg, border } = error
    ? colors.state.error
    : { bg: colors.surface.muted, fg: colors.text.secondary, border: colors.border.default };
  // The label includes the file's name, because with several chips a bare "Remove file" wouldn't
  // tell a screen reader's user which file is meant.
  const button = (icon: 'refresh' | 'close', label: string, onPress: (file: DraftFile) => void) => (
    <IconButton
      name={icon}
      size={16}
      color={fg}
      label={`${translate(label)}: ${name}`}
      containerStyle={{ margin: to_edge(24) }}
      onPress={() => onPress(file)}
    />
  );
  return (
    <View
      role={error ? 'alert' : undefined}
      aria-label={error ? `${name}: ${translate(error)}` : name}
      style={[styles.chip, error && styles.failed, { backgroundColor: bg, borderColor: border }]}
    >
      {uploading ? <Spinner size={14} /> : <Icon name="attach-file" size={14} color={fg} />}
      <View style={styles.words}>
        <Text numberOfLines={1} ellipsizeMode="middle" style={[styles.name, { color: fg }]}>
          {name}
        </Text>
        {error ? (
          <Text numberOfLines={3} style={[typography.caption, { color: fg }]}>
            {translate(error)}
          </Text>
        ) : null}
      </View>
      {error && source ? button('refresh', 'Try again', onRetry) : null}
      {button('close', 'Remove file', onRemove)}
    </View>
  );
});

/** The files that the next message will carry. */
export function AttachmentChips({
  files,
  ...actions
}: Omit<ChipProps, 'file'> & { files: readonly DraftFile[] }) {
  if (!files.length) return null;
  return (
    <View style={styles.chips}>
      {files.map(file => (
        <FileChip key={file.key} file={file} {...actions} />
      ))}
    </View>
  );
}

/** The people and agents that match the "@name" that is being typed. */
export function MentionList({
  items,
  onChoose,
}: {
  /**
   * The key of a row joins type and id, so a person and an agent with the same id don't clash.
   */
  items: readonly MentionSuggestion[];
  /**
   * Runs on the first tap even with the keyboard open, since the list keeps taps instead of
   * letting them close the keyboard.
   */
  onChoose: (item: MentionSuggestion) => void;
}) {
  const { colors } = useTokens();
  if (!items.length) return null;
  return (
    <ScrollView
      role="list"
      keyboardShouldPersistTaps="always"
      style={[styles.mentions, { backgroundColor: colors.surface.raised, borderColor: colors.border.subtle }]}
    >
      {items.map((item, place) => {
        // The first suggestion is highlighted as the best match, but a press on any row chooses
        // that row.
        const active = place === 0;
        return (
          <Pressable
            key={`${item.type}${item.id}`}
            role="button"
            aria-selected={active}
            onPress={() => onChoose(item)}
            style={[styles.mention, active && { backgroundColor: colors.primary }]}
          >
            <Text
              numberOfLines={1}
              style={[typography.body, { color: active ? colors.text.inverse : colors.text.primary }]}
            >
              {item.type === 'agent' ? '🤖' : '👤'} {item.label}
            </Text>
          </Pressable>
        );
      })}
    </ScrollView>
  );
}

/**
 * `mentions` is placed absolutely with `bottom: '100%'`, so it floats above its parent and doesn't
 * move the text field when it appears. A `failed` chip takes the full width to make room for up to
 * three lines of error text.
 */
const styles = StyleSheet.create({
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.xs,
    borderWidth: 1,
    borderRadius: radii.pill,
    minHeight: 32,
    paddingLeft: spacing.sm,
    paddingRight: spacing.md,
  },
  failed: { width: '100%', borderRadius: radii.md, paddingVertical: spacing.xs },
  words: { flexShrink: 1, flexGrow: 1 },
  name: { ...typography.labelSmall, maxWidth: 220 },
  mentions: {
    position: 'absolute',
    left: spacing.md,
    bottom: '100%',
    marginBottom: spacing.xs,
    width: 260,
    maxHeight: 180,
    borderWidth: 1,
    borderRadius: radii.md,
    zIndex: 10,
    ...elevation.high,
  },
  mention: { minHeight: 40, justifyContent: 'center', paddingHorizontal: spacing.md },
});
