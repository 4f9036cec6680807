/*
 * Shows a text in growing portions. LongText holds the length reached so far, hands the matching
 * beginning to its render function, and offers the button while something is left over. PlainText
 * uses it with a plain selectable Text.
 */
import { type ReactNode, useState } from 'react';
import { type StyleProp, Text, type TextStyle } from 'react-native';
import { beginning_of, shown_at_once } from '../../core/agents/markdown';
import { useTranslate } from '../hooks/translate';
import { typography, useTokens } from '../ui';
import { PressableText } from '../ui/pressable';

/** Shows the beginning of a long text, and a button that shows more. */
export function LongText({ text, children }: { text: string; children: (part: string) => ReactNode }) {
  const { colors } = useTokens();
  const translate = useTranslate();
  // Belongs to the mounted component, not to the text: if the text changes or grows, the length
  // that the user has reached stays.
  const [length, set_length] = useState(shown_at_once);
  const part = beginning_of(text, length);
  return (
    <>
      {children(part)}
      {part.length < text.length ? (
        <PressableText
          role="button"
          onPress={() => set_length(length + shown_at_once)}
          style={[typography.label, { color: colors.text.link, paddingVertical: 12 }]}
        >
          {translate('Show more')}
        </PressableText>
      ) : null}
    </>
  );
}

/** Text that isn't Markdown. */
export const PlainText = ({ text, style }: { text?: string | null; style?: StyleProp<TextStyle> }) => (
  <LongText text={text ?? ''}>
    {part => (
      <Text selectable style={style}>
        {part}
      </Text>
    )}
  </LongText>
);
