import { View } from 'react-native';
import { radii, spacing, useTokens } from '../../ui';

/** The place of a picture field that names the widget "image". It shows no content. */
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
