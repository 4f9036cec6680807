import { type Ref, useId, useState } from 'react';
import { StyleSheet, Text, TextInput, type TextInputProps, type TextStyle, View } from 'react-native';
import { radii, spacing, typography, useTokens } from './tokens';

interface TextFieldProps extends TextInputProps {
  label: string;
  error?: string;
  ref?: Ref<TextInput>;
}

/** Removes the browser's focus outline, since our fields draw a focus border themselves. */
export const no_outline = { outlineStyle: 'none' } as unknown as TextStyle;

/** A labelled text input for the app's own forms. Forms that the server describes have widgets of their own. */
export function TextField({ label, error, style, onFocus, onBlur, ...input }: TextFieldProps) {
  const { colors } = useTokens();
  const [focused, set_focused] = useState(false);
  const id = useId();
  const border = error ? colors.state.error.border : focused ? colors.border.focus : colors.border.default;
  return (
    <View style={styles.field}>
      <Text nativeID={id} style={[typography.label, { color: colors.text.secondary }]}>
        {label}
      </Text>
      <TextInput
        aria-label={label}
        aria-labelledby={id}
        placeholderTextColor={colors.text.muted}
        {...input}
        onFocus={event => {
          set_focused(true);
          onFocus?.(event);
        }}
        onBlur={event => {
          set_focused(false);
          onBlur?.(event);
        }}
        style={[
          styles.input,
          no_outline,
          { borderColor: border, color: colors.text.primary, backgroundColor: colors.surface.default },
          style,
        ]}
      />
      {error ? (
        <Text role="alert" style={[typography.bodySmall, { color: colors.state.error.fg }]}>
          {error}
        </Text>
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  field: { gap: spacing.xs },
  input: {
    // At least 16 points: phone browsers zoom into inputs with smaller text.
    fontSize: 16,
    minHeight: 48,
    borderWidth: 1,
    borderRadius: radii.md,
    paddingHorizontal: spacing.md,
    paddingVertical: spacing.sm,
  },
});
