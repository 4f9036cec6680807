/*
 * Asks for access to the device's photos, reads up to 50 of them and lays them out in a grid. The
 * read runs once when the component mounts, and its result lands in `photos` or `failed`, which
 * also decide what an empty list says. A press on a photo puts it in `shown`, which opens the
 * preview over the grid. Confirming there hands the photo to `setValue`, while cancelling only
 * returns to the grid.
 */
import { useEffect, useState } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { type Translate, useTranslate } from '../../hooks/translate';
import { requestReadWritePermission } from '../../host/permissions';
import { latest_photos, type PhotoItem } from '../../host/photo-library';
import { tell_refused_access } from '../../host/refused-access';
import {
  EmptyState,
  IconButton,
  LoadingState,
  SafeArea,
  spacing,
  useOpenWindow,
  useTokens,
  VirtualList,
  Window,
} from '../../ui';
import { Pressable } from '../../ui/pressable';
import { Preview } from './photo-preview';

export interface ImageGalleryProps {
  open: boolean;
  onRequestClose(): void;
  /** Called with the photo that the user confirmed. The gallery stays open until its opener closes it. */
  setValue(item: PhotoItem): void;
}

/**
 * Used for cutting the rows and for the cell width, here 100 / 4 = 25%, so that both stay in step.
 */
const columns = 4;

/**
 * Cuts the photos into rows for the list. Ten photos give ceil(10 / 4) = 3 rows, with the places
 * 0-3, 4-7 and 8-9. The last row may be shorter, and no photos give no rows.
 */
function in_rows(photos: readonly PhotoItem[]): PhotoItem[][] {
  return Array.from({ length: Math.ceil(photos.length / columns) }, (_, row) =>
    photos.slice(row * columns, row * columns + columns),
  );
}

/**
 * A refusal is no failure: the user is told, and the promise resolves to an empty list. A
 * rejection reaches the caller, which shows the error state.
 */
async function load_photos(translate: Translate): Promise<PhotoItem[]> {
  if (await requestReadWritePermission()) return latest_photos(50);
  tell_refused_access(translate, 'Acceso a la galería.', 'No ha otorgado acceso a la galería de imágenes.');
  return [];
}

/** Lets the user choose one of the newest photos on the device. */
export function ImageGallery({ open, onRequestClose, setValue }: ImageGalleryProps) {
  useOpenWindow(open);
  const { colors } = useTokens();
  const translate = useTranslate();
  // Undefined until the read succeeds. An empty array means that it ended without photos, and then
  // no loading sign is shown.
  const [photos, set_photos] = useState<readonly PhotoItem[]>();
  // Needed besides `photos`, which stays undefined after a failure. The list checks this first, or
  // it would show the loading sign for good.
  const [failed, set_failed] = useState(false);
  const [shown, set_shown] = useState<PhotoItem>();

  useEffect(() => {
    load_photos(translate).then(set_photos, error => {
      console.warn('The photo library could not be read', error);
      set_failed(true);
    });
  }, []);

  return (
    <Window visible={open} animationType="slide" onRequestClose={onRequestClose}>
      <SafeArea style={{ backgroundColor: colors.surface.default }}>
        <IconButton
          name="chevron-left"
          size={30}
          color="primary"
          label={translate('Back')}
          onPress={onRequestClose}
          containerStyle={styles.back}
        />
        <VirtualList
          rows={in_rows(photos ?? [])}
          empty={
            failed ? (
              <EmptyState icon="error-outline" title={translate("The photos couldn't be read")} />
            ) : photos ? null : (
              <LoadingState label={translate('Loading...')} />
            )
          }
          row_key={(_row, place) => place}
          render_row={row => (
            <View style={styles.row}>
              {row.map(photo => (
                <Pressable
                  key={photo.node.image.uri}
                  role="button"
                  aria-label={photo.node.image.filename ?? translate('Photo')}
                  onPress={() => set_shown(photo)}
                  style={styles.cell}
                >
                  <Image source={{ uri: photo.node.image.uri }} style={styles.photo} />
                </Pressable>
              ))}
            </View>
          )}
        />
      </SafeArea>
      {shown ? (
        <Preview
          source={{ uri: shown.node.image.uri }}
          media={shown}
          cancel={() => set_shown(undefined)}
          confirm={item => {
            // The photo is passed on before the preview closes. If the opener leaves the gallery
            // open, the user is back at the grid.
            setValue(item);
            set_shown(undefined);
          }}
        />
      ) : null}
    </Window>
  );
}

const styles = StyleSheet.create({
  back: { alignSelf: 'flex-start', margin: spacing.sm },
  row: { flexDirection: 'row' },
  cell: { width: `${100 / columns}%`, padding: 1 },
  photo: { width: '100%', height: 80 },
});
