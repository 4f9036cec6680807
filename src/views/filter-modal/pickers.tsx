/*
 * Offers two pickers for a list, one for its order and one for its grouping. Neither keeps state:
 * both read the current choice from the screen and write a new one back through `set_order` or
 * `set_group_by`. The label of a box appears only with a choice, since until then the placeholder
 * shows the same words.
 */
import { observer } from 'mobx-react-lite';
import type { Field } from '../../../core/fields/field/field';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import type { SmartSortOption } from '../../../core/screens/types';
import { useTranslate } from '../../hooks/translate';
import { Select } from '../widgets/select';
import { PickerBox } from './picker-box';

/** Lets the user choose the order of the records. It applies to the next search. */
export const SortWidget = observer(({ screen }: { screen: SpreadsheetScreen }) => {
  const translate = useTranslate();
  const title = translate('Ordenar Por');
  const { smart_sort_options: options, ordered_column } = screen;
  const { name, order } = ordered_column;
  // An option without a `value` matches its field in either direction, one with a `value` only in
  // its own. If the list is ordered by `date` and `DESC`, the option for `date` with `ASC` is
  // passed over and the one with `DESC` is found. Without a match, the placeholder shows.
  const chosen = options.find(({ field, value }) => field.rec_name === name && (!value || value === order));
  return (
    <PickerBox label={chosen && title}>
      <Select
        options={options}
        picked={chosen ? [chosen] : []}
        value={chosen?.name ?? ''}
        rec_name="name"
        dialog_title={title}
        placeholder={title}
        state_attrs={{}}
        onChange={({ field, value }: SmartSortOption) =>
          void screen.set_order(field.rec_name, value, false, false)
        }
      />
    </PickerBox>
  );
});

/** Lets the user choose the fields to group by. The list is grouped at once, in the order of the choice. */
export const GroupByWidget = observer(({ screen }: { screen: SpreadsheetScreen }) => {
  const translate = useTranslate();
  const title = translate('Group By');
  // A name without a known field still appears in the text as it is, but can't be marked in
  // `picked`.
  const names = screen.group_by.map(name => screen.get_field_by_name(name)?.description || name);
  return (
    <PickerBox label={names.length ? title : undefined}>
      <Select
        multi
        options={screen.group_by_fields}
        picked={screen.group_by.flatMap(name => screen.get_field_by_name(name) ?? [])}
        value={names.join(', ')}
        rec_name="description"
        dialog_title={title}
        placeholder={title}
        state_attrs={{}}
        onChange={(fields: Field[]) =>
          void screen.set_group_by(
            fields.map(({ name }) => name),
            true,
            false,
          )
        }
      />
    </PickerBox>
  );
});
