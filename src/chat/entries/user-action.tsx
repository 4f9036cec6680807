/*
 * Draws one card whose look follows from the entry's status. While the action is pending, the
 * content is bold and an Ok button is shown; afterwards a text for the outcome, or none, takes its
 * place. The card keeps no state of its own: a press goes to the caller, and the card changes when
 * new props arrive.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { is_pending } from '../../../core/agents/entries';
import { useTranslate } from '../../hooks/translate';
import { Button, Icon, typography, useTokens } from '../../ui';
import { Card, type CardTone, card_styles } from './card';

/**
 * A status without a row here, null included, gets the tone 'info' in the lookup.
 */
const tones = new Map<unknown, CardTone>([
  ['done', 'success'],
  ['rejected', 'error'],
]);

interface UserActionChatEntryProps {
  /**
   * Only its presence counts: a non-empty string of whatever content draws the same bolt.
   */
  icon?: string;
  content?: string | null;
  status?: string | null;
  success_message?: string;
  /** True after the user has agreed, until the result is known. */
  busy?: boolean;
  onActionClick?: () => void;
}

/** An action that an agent offers, and that runs when the user agrees. */
export const UserActionChatEntry = memo(
  ({ icon, content, status, success_message, busy, onActionClick }: UserActionChatEntryProps) => {
    const translate = useTranslate();
    const { colors } = useTokens();
    const pending = is_pending(status);
    const tone = tones.get(status) ?? 'info';
    const { fg } = colors.state[tone];
    // The || makes an empty success_message fall back to the default text too. A status that is
    // neither pending nor 'done' gives an empty text, so the card then holds at most the icon.
    const text = pending
      ? content
      : status === 'done'
        ? success_message || translate('Action executed successfully')
        : '';
    return (
      <Card tone={tone}>
        <View style={card_styles.row}>
          {icon ? <Icon name="bolt" size={18} color={fg} /> : null}
          {text ? <Text style={[styles.text, pending && styles.bold, { color: fg }]}>{text}</Text> : null}
        </View>
        {pending ? (
          <View style={card_styles.actions}>
            <Button
              size="sm"
              variant="transparent_border"
              title={translate('Ok')}
              loading={busy}
              onPress={onActionClick}
            />
          </View>
        ) : null}
      </Card>
    );
  },
);

const styles = StyleSheet.create({
  text: { ...typography.body, flex: 1 },
  bold: { fontWeight: '600' },
});
