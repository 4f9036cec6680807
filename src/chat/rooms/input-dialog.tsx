/*
 * Shows a small dialog with one text field and hands the text to its caller. The caller owns
 * `open` and must close the dialog itself, both on cancelling and on confirming, while the typed
 * text lives here.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import { Button, elevation, Overlay, radii, spacing, TextField, typography, useTokens } from '../../ui';

interface InputDialogProps {
  open: boolean;
  title: string;
  /**
   * Falls back to the title, so the field has a label in any case.
   */
  label?: string;
  placeholder?: string;
  initialValue?: string;
  confirmLabel?: string;
  onCancel: () => void;
  /**
   * Gets the text just as typed, possibly empty or with spaces around it, so trimming and checking
   * are up to the caller. Called both by the button and by the keyboard's "done" key.
   */
  onConfirm: (text: string) => void;
}

/** Asks for one text. Each opening starts from the initial value. */
export function InputDialog({
  open,
  title,
  label,
  placeholder,
  initialValue = '',
  confirmLabel,
  onCancel,
  onConfirm,
}: InputDialogProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const [text, set_text] = useState(initialValue);
  // The component stays mounted while closed, and `useState` uses its argument only on the first
  // render. Without this effect a second opening would show the old text. A new `initialValue`
  // during an opening also replaces what was typed.
  useEffect(() => {
    if (open) set_text(initialValue);
  }, [open, initialValue]);
  return (
    <Overlay open={open} onClose={onCancel} label={title}>
      <View style={[styles.card, { backgroundColor: colors.surface.raised }]}>
        <Text role="heading" style={[typography.title, { color: colors.text.primary }]}>
          {title}
        </Text>
        <TextField
          autoFocus
          label={label ?? title}
          placeholder={placeholder}
          value={text}
          onChangeText={set_text}
          returnKeyType="done"
          onSubmitEditing={() => onConfirm(text)}
        />
        <View style={styles.buttons}>
          <Button size="sm" variant="transparent" title={translate('Cancel')} onPress={onCancel} />
          <Button size="sm" title={confirmLabel ?? translate('OK')} onPress={() => onConfirm(text)} />
        </View>
      </View>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  card: {
    width: '90%',
    maxWidth: 400,
    padding: spacing.xl,
    gap: spacing.lg,
    borderRadius: radii.xl,
    ...elevation.high,
  },
  buttons: { flexDirection: 'row', justifyContent: 'flex-end', gap: spacing.sm },
});
