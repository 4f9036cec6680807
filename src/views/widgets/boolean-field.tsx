/*
 * Draws a boolean field as a checkbox with its label hidden, showing an unset value as unchecked
 * and blocking input while the field is readonly.
 */
import { observer } from 'mobx-react-lite';
import { CheckBox } from '../../ui';
import type { WidgetProps } from './types';

type Props = Pick<WidgetProps, 'field' | 'state_attrs' | 'value' | 'onChange'>;

export const BooleanField = observer(({ field, state_attrs, value, onChange }: Props) => (
  <CheckBox
    label={field.description}
    hide_label
    value={!!value}
    disabled={!!state_attrs.readonly}
    onChange={onChange}
    style={{ flex: 1, minHeight: 0 }}
  />
));
