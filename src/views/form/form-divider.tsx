import { observer } from 'mobx-react-lite';
import type { Divider } from '../../../core/fields/containers';
import type { WidgetProps } from '../widgets/types';
import { transformToNativeStyle } from './native-style';
import { SectionHeader } from './section-header';

/** The heading of the fields that follow it. A tap hides or shows them. */
export const FormDivider = observer(({ field, record }: Pick<WidgetProps, 'field' | 'record'>) => (
  <SectionHeader
    field={field as Divider}
    record={record}
    style={transformToNativeStyle(field.get_style(record))}
    onPress={() => (field as Divider).collapse(record)}
  />
));
