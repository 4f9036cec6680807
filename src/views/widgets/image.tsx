import { View } from 'react-native';
import { radii, spacing, useTokens } from '../../ui';

/** An empty box for attachment fields with the widget "image". It shows no picture. */
export function Image() {
  const { colors } = useTokens();
  return (
    <View
      style={{
        width: '100%',
        padding: spacing.lg,
        borderRadius: radii.md,
        backgroundColor: colors.surface.default,
      }}
    />
  );
}
