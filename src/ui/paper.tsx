/*
 * Draws a full-width card whose background and shadow are picked by name from the design tokens.
 */
import type { ReactNode, Ref } from 'react';
import { type LayoutChangeEvent, type StyleProp, View, type ViewStyle } from 'react-native';
import { class_style } from './classes';
import { elevation as elevations, radii, useTokens } from './tokens';

interface PaperProps {
  /**
   * `string & {}` accepts any text, yet editors still suggest the listed names.
   */
  tone?: 'default' | 'muted' | 'readonly' | (string & {});
  elevation?: 'none' | 'low' | 'medium' | 'high' | (string & {});
  bordered?: boolean;
  className?: string;
  style?: StyleProp<ViewStyle>;
  ref?: Ref<View>;
  onLayout?: (event: LayoutChangeEvent) => void;
  children?: ReactNode;
}

/** A card with a shadow. An unknown `tone` or `elevation` gives the default one. */
export function Paper({
  tone = 'default',
  elevation = 'medium',
  bordered = false,
  className,
  style,
  ref,
  onLayout,
  children,
}: PaperProps) {
  const { colors } = useTokens();
  const { surface } = colors;
  const background =
    tone === 'muted' ? surface.muted : tone === 'readonly' ? surface.readonly : surface.default;
  // Only the tokens' own keys count. With `in`, an inherited name such as "toString" would pass
  // and give a function as the shadow.
  const shadow = Object.hasOwn(elevations, elevation)
    ? elevations[elevation as keyof typeof elevations]
    : elevations.medium;
  // Later styles win: `className` can change the width, but not the background or the corner
  // radius, which are set after it. `style` can change everything.
  return (
    <View
      ref={ref}
      onLayout={onLayout}
      style={[
        { width: '100%' },
        class_style(className) as ViewStyle,
        { backgroundColor: background, borderRadius: radii.md },
        shadow,
        bordered && { borderWidth: 1, borderColor: colors.border.subtle },
        style,
      ]}
    >
      {children}
    </View>
  );
}
