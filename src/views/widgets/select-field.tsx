import { observer } from 'mobx-react-lite';
import { MultiSelectionField, type SelectionField } from '../../../core/fields/selection';
import type { SelectionOption } from '../../../core/fields/types';
import { Select } from './select';
import { text_of } from './text-of';
import { emptier, type WidgetProps } from './types';

type Props = Pick<WidgetProps, 'field' | 'record' | 'state_attrs' | 'onChange'> & { multi?: boolean };

/** Lets the user choose one or several of the options in the field's definition. */
export const SelectField = observer((props: Props) => {
  const { record, state_attrs, onChange, multi } = props;
  const field = props.field as SelectionField | MultiSelectionField;
  const chosen = [field.get_value(record)].flat().filter(option => !!option && typeof option === 'object');
  // Keep stored values in the list even if the server no longer offers them: "OK" would delete them unnoticed.
  const others = field instanceof MultiSelectionField ? field.values_without_option(record) : [];
  const has_none = field.selection_options.some(({ value }) => value === null || value === '');
  const choose = (choice: SelectionOption | SelectionOption[]) => {
    onChange(choice);
    field.focus_next_field();
  };
  return (
    <Select<SelectionOption>
      options={others.length ? [...others, ...field.selection_options] : field.selection_options}
      value={text_of(field, record)}
      rec_name="label"
      dialog_title={field.description}
      state_attrs={state_attrs}
      picked={[...chosen, ...others]}
      item_key={({ value }) => value}
      onModalOpen={() => field.set_focus(true)}
      onEmpty={has_none ? undefined : emptier(props)}
      {...(multi ? { multi: true, onChange: choose } : { onChange: choose })}
    />
  );
});
