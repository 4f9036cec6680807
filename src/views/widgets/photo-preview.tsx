/*
 * Lays a photo over the whole window with a bar of two buttons at the bottom. It keeps no state:
 * the caller mounts it to show a photo and must remove it after `confirm` or `cancel`.
 */
import { Image, type ImageSourcePropType, StyleSheet, View } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import { IconButton, palette, SafeArea, ToastLayer, useOpenWindow, veils, Window } from '../../ui';
import { CONTENT_SPACING } from './camera-layout';

/**
 * `media` is handed back to `confirm` as it came, so its type is up to the caller. Only `source`
 * is drawn.
 */
interface PreviewProps<Media> {
  source: ImageSourcePropType;
  media: Media;
  confirm(media: Media): void;
  cancel(): void;
}

/** Shows a photo in full screen, with buttons to use or discard it. */
export function Preview<Media>({ source, media, confirm, cancel }: PreviewProps<Media>) {
  // There is no `open` prop: as long as it is mounted, it counts as open.
  useOpenWindow(true);
  const translate = useTranslate();
  // A request to close the window, such as Android's back button, counts as discarding.
  return (
    <Window visible animationType="slide" onRequestClose={cancel}>
      <View style={styles.ground}>
        <Image source={source} resizeMode="contain" style={StyleSheet.absoluteFill} />
        <SafeArea style={styles.foot}>
          <View style={styles.bar}>
            <IconButton
              name="close"
              size={50}
              color={palette.white}
              label={translate('Discard')}
              onPress={cancel}
            />
            <IconButton
              name="check"
              size={50}
              color={palette.white}
              label={translate('Use photo')}
              onPress={() => confirm(media)}
            />
          </View>
        </SafeArea>
        <ToastLayer />
      </View>
    </Window>
  );
}

const styles = StyleSheet.create({
  ground: { flex: 1, backgroundColor: palette.black },
  foot: { justifyContent: 'flex-end' },
  bar: {
    marginBottom: CONTENT_SPACING,
    flexDirection: 'row',
    justifyContent: 'space-between',
    paddingHorizontal: CONTENT_SPACING,
    backgroundColor: veils.photo,
  },
});
