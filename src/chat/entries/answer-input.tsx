/*
 * Wraps the platform's text field with the theme's colours, and tracks focus itself to colour the
 * border.
 */
import { useState } from 'react';
import { TextInput, type TextInputProps } from 'react-native';
import { no_outline, useTokens } from '../../ui';
import { card_styles } from './card';

/** The text field in which the user answers a card. */
export function AnswerInput({ editable = true, ...props }: TextInputProps) {
  const { colors } = useTokens();
  const [focused, set_focused] = useState(false);
  // Order matters: callers can override what stands before the spread, such as the label or the
  // return key, but their `onFocus`, `onBlur` and `style` are replaced by those after it.
  return (
    <TextInput
      aria-label={props.placeholder}
      placeholderTextColor={colors.text.muted}
      returnKeyType="send"
      {...props}
      editable={editable}
      onFocus={() => set_focused(true)}
      onBlur={() => set_focused(false)}
      style={[
        card_styles.input,
        no_outline,
        {
          color: colors.text.primary,
          borderColor: focused ? colors.border.focus : colors.border.default,
          backgroundColor: editable ? colors.surface.default : colors.surface.readonly,
        },
      ]}
    />
  );
}
