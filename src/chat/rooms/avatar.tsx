import { StyleSheet, Text, View } from 'react-native';
import { palette } from '../../ui';
import { avatar_colour, initials } from './initials';

interface AvatarProps {
  user: { id?: number | string | null; name?: string | null };
  size?: number;
}

/** A person's initials in a coloured circle. Screen readers skip it, as the name is written beside it. */
export const Avatar = ({ user, size = 24 }: AvatarProps) => (
  <View
    aria-hidden
    style={[styles.circle, { width: size, height: size, backgroundColor: avatar_colour(user) }]}
  >
    <Text
      allowFontScaling={false}
      style={[styles.initials, { fontSize: Math.round(size * 0.42), lineHeight: size }]}
    >
      {initials(user.name)}
    </Text>
  </View>
);

const styles = StyleSheet.create({
  circle: { borderRadius: 999, alignItems: 'center', justifyContent: 'center' },
  initials: { color: palette.white, fontWeight: '600' },
});
