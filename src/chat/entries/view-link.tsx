/*
 * Draws a card with a title and up to three buttons, chosen from the entry's kind, its external
 * flag and its url. The buttons open nothing themselves: each passes its mode to onAction, and the
 * caller does the work.
 */
import { StyleSheet, Text, View } from 'react-native';
import type { ChatEntryClick, ConversationEntry } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Button, Icon, radii, spacing, typography, useTokens } from '../../ui';
import { card_styles } from './card';

type ViewLinkMode = NonNullable<ChatEntryClick['view_link_action']>;

interface ViewLinkChatEntryProps {
  entry: ConversationEntry;
  /** The view that the conversation is about. */
  currentViewId?: number | string | null;
  onAction?: (mode: ViewLinkMode) => void;
}

/** A record or a view that an agent points to, with the ways to open it. */
export function ViewLinkChatEntry({ entry, currentViewId, onAction }: ViewLinkChatEntryProps) {
  const translate = useTranslate();
  const { colors } = useTokens();
  const { kind, external, summary, url, target_view_id } = entry;
  const is_record = kind === 'form';
  // The ids may be numbers or strings, so they are compared as text: 12 matches '12'. The check
  // for a current id comes first because String(undefined) on both sides would be equal, and a
  // missing id would then count as a match.
  const is_here = !is_record && !!currentViewId && String(currentViewId) === String(target_view_id);
  const { bg, border, fg } = colors.state.info;
  // The external flag wins over the kind, so an external record gets the external title, not 'Open
  // record'.
  const title = external ? 'Open in Tryton (SAO)' : is_record ? 'Open record' : 'Open view';
  // Takes the untranslated text and translates it here. Without onAction the button is still
  // drawn, but a press does nothing.
  const button = (text: string, variant: string, mode: ViewLinkMode) => (
    <Button size="sm" variant={variant} title={translate(text)} onPress={() => onAction?.(mode)} />
  );
  return (
    <View style={[styles.card, { backgroundColor: bg, borderColor: border }]}>
      <View style={card_styles.row}>
        <Icon name="link" size={18} color={fg} />
        <Text style={[styles.title, { color: fg }]}>{summary || translate(title)}</Text>
      </View>
      <View style={[card_styles.actions, styles.start]}>
        {is_here ? button('Open here', 'primary', 'apply_here') : null}
        {external
          ? null
          : button(is_record ? 'Open record' : 'Open in modal', 'transparent_border', 'open_modal')}
        {url ? button(external ? 'Open in SAO' : 'Open in new tab', 'transparent_border', 'open_tab') : null}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { borderWidth: 1, borderRadius: radii.md, padding: spacing.md, gap: spacing.md },
  title: { ...typography.titleSmall, flex: 1 },
  start: { justifyContent: 'flex-start' },
});
