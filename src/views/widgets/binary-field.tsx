/*
 * Draws a file field as one row: thumbnail, name, and the buttons that fit its state. Adding
 * starts with a list of ways. A picked document and a gallery photo both end in `take`, which
 * reads the file and reports its value through `onChange`, while the camera is left to
 * `openCamera`. Removal is reported through `onChange` too, as `false`.
 */
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { BinaryField as BinaryModel } from '../../../core/fields/binary';
import type { Record } from '../../../core/records/record/record';
import { useTranslate } from '../../hooks/translate';
import type { PhotoItem } from '../../host/photo-library';
import { pick_document } from '../../host/pick-file';
import { IconButton, show_toast, spacing, typography, useTokens } from '../../ui';
import { ImageGallery } from './image-gallery';
import { type FileWay, file_ways, name_of_photo, read_picked_file } from './picked-file';
import { SelectionList } from './selection-list';
import { Thumbnail } from './thumbnail';
import type { OpenCamera, WidgetProps } from './types';

type Props = Pick<WidgetProps, 'field' | 'record' | 'state_attrs' | 'onChange'> & { openCamera?: OpenCamera };

/** Shows the file of a field, with buttons to add, remove and download it. */
export const BinaryField = observer(({ field: given, record, state_attrs, onChange, openCamera }: Props) => {
  const field = given as BinaryModel;
  const { colors } = useTokens();
  const translate = useTranslate();
  const [choosing, set_choosing] = useState(false);
  const [gallery, show_gallery] = useState(false);

  const file = field.get_value(record);
  // An empty value counts as no file. The row offers either adding or removing, so a user replaces
  // a file by removing it first.
  const has_file = !!file.available_value;
  const readonly = !!state_attrs.readonly;
  // `name` only decides which text is used and is not shown here itself. With `name` "a.pdf" and
  // `rec_name" "Invoice" the row shows "Invoice"; without a `name` it shows the field's
  // description, even if `rec_name` is set.
  const label = (file.name && file.rec_name) || field.description;
  const about = (text: string) => `${translate(text)}: ${field.description}`;

  async function take(uri: string, type: string, name: string) {
    const value = await read_picked_file(uri, type, name);
    // A falsy result means there is nothing to store, so the field keeps its value and the user
    // gets a message.
    if (value) onChange(value);
    else show_toast({ type: 'error', text: translate('The file could not be read') });
  }
  async function choose({ value }: FileWay) {
    if (value === 'select_file') {
      // A rejected pick is treated like a cancelled one. Both return before the list is closed, so
      // the user can choose another way.
      const picked = await pick_document().catch(() => undefined);
      if (!picked) return;
      set_choosing(false);
      await take(picked.uri, picked.type, picked.name);
      return;
    }
    set_choosing(false);
    // Any value other than the two tested goes to the camera. Without `openCamera`, such a choice
    // only closes the list.
    if (value === 'select_photo') show_gallery(true);
    else openCamera?.({ field, record: record as Record });
  }
  const take_photo = ({ node }: PhotoItem) => {
    // The gallery closes at once, and the photo is read afterwards.
    show_gallery(false);
    void take(node.image.uri, node.type, name_of_photo(node));
  };

  return (
    <View style={styles.row}>
      {has_file && !field.hide_value ? (
        <Thumbnail
          name={file.name || label}
          source={file.id && file.data}
          read={again => field.get_data(record, again)}
        />
      ) : null}
      <Text
        numberOfLines={1}
        style={[typography.body, styles.label, { color: has_file ? colors.text.primary : colors.text.muted }]}
      >
        {field.hide_value ? '' : label}
      </Text>
      {readonly || has_file ? null : (
        <IconButton
          name="camera-alt"
          size={25}
          color="primary"
          label={about('Add file')}
          onPress={() => set_choosing(true)}
        />
      )}
      {has_file && !readonly ? (
        <IconButton
          name="close"
          size={25}
          color="warning"
          label={about('Remove file')}
          onPress={() => onChange(false)}
        />
      ) : null}
      {has_file ? (
        <IconButton
          name="file-download"
          size={25}
          color="primary"
          label={about('Download')}
          onPress={() => void field.download_content(record)}
        />
      ) : null}
      <SelectionList
        open={choosing}
        title={translate('Añadir')}
        options={file_ways(translate)}
        rec_name="text"
        itemCallback={way => void choose(way)}
        onClose={() => set_choosing(false)}
      />
      {gallery ? (
        <ImageGallery open onRequestClose={() => show_gallery(false)} setValue={take_photo} />
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  row: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  label: { flex: 1, fontWeight: '500' },
});
