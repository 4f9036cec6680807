import { useState } from 'react';
import { ActivityIndicator, StyleSheet, Text, View } from 'react-native';
import { defaultFavoriteLabel, type ServerFavorite } from '../../../core';
import { Button, Icon, radii, spacing, TextField, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { email_input } from './email-input';

interface FavoriteRowProps {
  favorite: ServerFavorite;
  onConnect(favorite: ServerFavorite): unknown;
  onSave(url: string, values: { label: string; email: string }): unknown;
  onRemove(url: string): unknown;
  /** Set while the app connects to a server. The row can still be edited. */
  disabled?: boolean;
  connecting?: boolean;
}

/** A saved server. A tap connects to it. */
export function FavoriteRow({
  favorite,
  onConnect,
  onSave,
  onRemove,
  disabled,
  connecting,
}: FavoriteRowProps) {
  const { colors } = useTokens();
  const { url } = favorite;
  const [editing, set_editing] = useState(false);
  const [label, set_label] = useState(favorite.label);
  const [email, set_email] = useState(favorite.email);
  const box = [styles.box, { borderColor: colors.border.default }];

  if (editing)
    return (
      <View style={[box, styles.form]}>
        <TextField
          label="Label"
          value={label}
          onChangeText={set_label}
          placeholder={defaultFavoriteLabel(url)}
        />
        <TextField {...email_input} label="Email" value={email} onChangeText={set_email} />
        <View style={styles.buttons}>
          <Button title="Cancel" variant="off" onPress={() => set_editing(false)} />
          <Button
            title="Save"
            onPress={() => {
              onSave(url, { label, email });
              set_editing(false);
            }}
          />
        </View>
      </View>
    );

  const edit = () => {
    set_label(favorite.label);
    set_email(favorite.email);
    set_editing(true);
  };
  const line = [typography.bodySmall, { color: colors.text.muted }];
  return (
    <View style={box}>
      <Pressable
        role="button"
        aria-label={`Connect to ${favorite.label}`}
        aria-disabled={disabled}
        disabled={disabled}
        onPress={() => onConnect(favorite)}
        style={({ pressed }) => [styles.main, pressed && { backgroundColor: colors.lightSelected }]}
      >
        <View style={styles.words}>
          <Text style={[typography.titleSmall, { color: colors.text.primary }]}>{favorite.label}</Text>
          <Text numberOfLines={1} style={line}>
            {url}
          </Text>
          {favorite.email ? (
            <Text numberOfLines={1} style={line}>
              {favorite.email}
            </Text>
          ) : null}
        </View>
        {connecting ? (
          <ActivityIndicator color={colors.primary} />
        ) : (
          <Icon name="chevron-right" color={colors.text.muted} />
        )}
      </Pressable>
      <View style={[styles.buttons, styles.foot, { borderColor: colors.border.subtle }]}>
        <Button
          title="Edit"
          size="sm"
          variant="transparent"
          label={`Edit ${favorite.label}`}
          onPress={edit}
        />
        <Button
          title="Remove"
          size="sm"
          variant="warning"
          label={`Remove ${favorite.label}`}
          onPress={() => onRemove(url)}
        />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  box: { borderWidth: 1, borderRadius: radii.md, overflow: 'hidden' },
  form: { padding: spacing.md, gap: spacing.md },
  main: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, padding: spacing.md },
  words: { flex: 1 },
  buttons: { flexDirection: 'row', justifyContent: 'flex-end', gap: spacing.sm },
  foot: { borderTopWidth: 1, padding: spacing.xs },
});
