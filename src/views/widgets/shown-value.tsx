import { observer } from 'mobx-react-lite';
import { useEffect } from 'react';
import { Image, Text } from 'react-native';
import type { AttachmentsField } from '../../../core/fields/attachments-field';
import type { ContentAttachmentField, ContentTextField } from '../../../core/fields/content';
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
    <Text
      numberOfLines={1}
      style={[typography.body, { color: colors.text.primary, lineHeight: 34, fontWeight: '500' }]}
    >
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

/** A text that is part of the view, not of the record. */
export const ContentText = observer(({ field }: Pick<Props, 'field'>) => (
  <HtmlFrame html={(field as ContentTextField).content} label={field.description} />
));

/** A picture that is part of the view, not of the record. */
export const ContentPicture = observer(({ field }: Pick<Props, 'field'>) => {
  const picture = field as ContentAttachmentField;
  useEffect(() => {
    picture.get_attachment_data().catch(() => undefined);
  }, [picture]);
  const { attachment_uri: uri } = picture;
  return uri ? (
    <Image
      source={{ uri }}
      alt={field.description}
      resizeMode="contain"
      resizeMethod="resize"
      style={{ width: '100%', height: 120 }}
    />
  ) : null;
});
