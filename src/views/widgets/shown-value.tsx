import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { Image, StyleSheet, Text, View } from 'react-native';
import type { AttachmentsField } from '../../../core/fields/attachments-field';
import type { ContentAttachmentField, ContentTextField } from '../../../core/fields/content';
import { line_height } from '../../host/html-document';
import { HtmlFrame } from '../../host/html-frame';
import { typography, useTokens } from '../../ui';
import { FileRow } from './file-row';
import { text_of } from './text-of';
import type { WidgetProps } from './types';

type Props = Pick<WidgetProps, 'field' | 'record'>;

/** Shows the value of a field type that can't be edited on the phone. */
export const ShownValue = observer(({ field, record }: Props) => {
  const { colors } = useTokens();
  if (field.type === 'attachments') return <ShownFiles field={field} record={record} />;
  return (
    <Text style={[typography.body, styles.text, { color: colors.text.primary }]}>
      {text_of(field, record)}
    </Text>
  );
});

const ShownFiles = observer(({ field: given, record }: Props) => {
  const field = given as AttachmentsField;
  const files = field.get_files(record);
  const handler = field.layout_screen?.attachment_handler;
  return handler
    ? files.map((file, place) => (
        <FileRow key={file.id} file={file} handler={handler} last={place === files.length - 1} />
      ))
    : null;
});

/** A text that is part of the view, not of the record. Most are one line, so the fields below rarely have to move. */
export const ContentText = observer(({ field }: Pick<Props, 'field'>) => (
  <HtmlFrame
    html={(field as ContentTextField).content}
    label={field.description}
    first_height={line_height}
  />
));

/** A picture that is part of the view, not of the record. It has its room from the start, unless it can't be read. */
export const ContentPicture = observer(({ field }: Pick<Props, 'field'>) => {
  const picture = field as ContentAttachmentField;
  /** The picture that was last found to be missing. */
  const [missing, set_missing] = useState<ContentAttachmentField>();
  useEffect(() => {
    const give_up = () => set_missing(picture);
    picture.get_attachment_data().then(uri => uri || give_up(), give_up);
  }, [picture]);
  const { attachment_id, attachment_uri: uri } = picture;
  if (!uri) return attachment_id && missing !== picture ? <View style={styles.picture} /> : null;
  return (
    <Image
      source={{ uri }}
      alt={field.description}
      resizeMode="contain"
      resizeMethod="resize"
      style={styles.picture}
    />
  );
});

const styles = StyleSheet.create({
  text: { paddingVertical: 6, fontWeight: '500' },
  picture: { width: '100%', height: 120 },
});
