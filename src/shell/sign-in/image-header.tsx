import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { type DimensionValue, Image, StyleSheet, View } from 'react-native';
import { ThemeContext } from '../../../core';
import packaged from '../../assets/mark.png';
import { useIsPhoneLandscape } from '../../ui';

interface ImageHeaderProps {
  logo?: string;
  /** If given, the app's own logo replaces that of the server. */
  logo_path?: unknown;
  height?: DimensionValue;
}

export const ImageHeader = observer(({ logo, logo_path, height = '20%' }: ImageHeaderProps) => {
  const theme = useContext(ThemeContext);
  // In landscape the form needs all the room.
  if (useIsPhoneLandscape() || !theme) return null;
  const own = logo_path !== undefined;
  return (
    <View style={[styles.box, { height }]}>
      {own || logo ? (
        <Image
          source={own ? packaged : { uri: logo }}
          resizeMode="contain"
          aria-hidden
          style={[styles.image, own ? styles.mark : styles.logo]}
        />
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  // The high `flexShrink` makes the picture give way when the keyboard takes room.
  box: {
    width: '100%',
    minHeight: 56,
    flexShrink: 20,
    marginTop: 30,
    padding: 10,
    alignItems: 'center',
    justifyContent: 'center',
  },
  image: { maxHeight: '100%' },
  mark: { width: 96, height: 96 },
  logo: { width: '100%', maxWidth: 240, height: 80 },
});
