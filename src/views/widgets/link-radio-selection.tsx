import { observer } from 'mobx-react-lite';
import type { Many2OneField } from '../../../core/fields/many2one';
import { RadioSelection } from './radio-selection';
import { error_of, type WidgetProps } from './types';
import { useOptions } from './use-options';

/** The options of a relation side by side: for few of them. */
export const LinkRadioSelection = observer((props: WidgetProps) => {
  const { record, state_attrs, onChange, noLabel, show_tooltip, show_resources } = props;
  const field = props.field as Many2OneField;
  const { options } = useOptions(field, record);
  if (!options.length) return null;
  return (
    <RadioSelection
      options={options}
      value={field.get_value(record, true)}
      keyExtractor={option => option.id}
      onSelect={onChange}
      state_attrs={state_attrs}
      label={noLabel ? undefined : field.description}
      error={error_of(field, record)}
      field={field}
      record={record}
      show_tooltip={show_tooltip}
      show_resources={show_resources}
    />
  );
});
