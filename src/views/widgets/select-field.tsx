import { observer } from 'mobx-react-lite';
import { MultiSelectionField, type SelectionField } from '../../../core/fields/selection';
import type { SelectionOption } from '../../../core/fields/types';
import { Select } from './select';
import { text_of } from './text-of';
import type { WidgetProps } from './types';

type Props = Pick<WidgetProps, 'field' | 'record' | 'state_attrs' | 'onChange'> & { multi?: boolean };

/** Lets the user choose one or several of the options in the field's definition. */
export const SelectField = observer(({ field: given, record, state_attrs, onChange, multi }: Props) => {
  const field = given as SelectionField | MultiSelectionField;
  const chosen = [field.get_value(record)].flat().filter(option => !!option && typeof option === 'object');
  // Keep stored values in the list even if the server no longer offers them: "OK" would delete them unnoticed.
  const others = field instanceof MultiSelectionField ? field.values_without_option(record) : [];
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
      {...(multi ? { multi: true, onChange: choose } : { onChange: choose })}
    />
  );
});
