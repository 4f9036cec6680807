import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { type DimensionValue, Image, StyleSheet, View } from 'react-native';
import { ThemeContext } from '../../../core';
import packaged from '../../assets/mark.png';
import { useOnItsSide } from '../../ui';

interface ImageHeaderProps {
  logo?: string;
  /** Given: the app's own picture is drawn in place of a server's logo. */
  logo_path?: unknown;
  height?: DimensionValue;
}

export const ImageHeader = observer(({ logo, logo_path, height = '20%' }: ImageHeaderProps) => {
  const theme = useContext(ThemeContext);
  // On a phone on its side, the form needs its room.
  if (useOnItsSide() || !theme) return null;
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
  // Where the keyboard leaves little room, it is the picture that gives way.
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
