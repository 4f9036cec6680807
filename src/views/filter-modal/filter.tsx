/*
 * Draws one row of the search sheet: pickers for the field and the operator, then the input for
 * the value. Choices are written to the `filter` model, and the row, as an observer, redraws from
 * it. The value belongs to `record`, which the filters share. The operator picker and the value
 * input appear only once a field is set. The one local state says whether the list of fields opens
 * by itself.
 */
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { Field as FieldModel } from '../../../core/fields/field/field';
import { getOperator } from '../../../core/fields/filter-operators';
import type { SelectionOption } from '../../../core/fields/types';
import type { Record } from '../../../core/records/record/record';
import type { Filter as FilterModel } from '../../../core/screens/filter';
import { useTranslate } from '../../hooks/translate';
import { IconButton, spacing, to_edge, useWholeRows } from '../../ui';
import { Field } from '../widgets/field';
import { Select } from '../widgets/select';
import { PickerBox } from './picker-box';

interface FilterProps {
  /**
   * Not used by the row itself: it reaches the value input with the focus props.
   */
  index: number;
  filter: FilterModel;
  /** Holds the values of all filters. */
  record: Record;
  removeFilter(filter: FilterModel): void;
  focusedField?: string;
  setFocus(name: string): void;
  focusNextField(name: string): void;
  onSubmit(): void;
}

/** Edits one filter: its field, its operator and its value. */
export const Filter = observer(({ filter, removeFilter, record, ...focus }: FilterProps) => {
  const translate = useTranslate();
  const { field, operator, filter_group } = filter;
  const whole_rows = useWholeRows();
  // A new filter opens the list of fields by itself. Of several ones only the last does: the lists would overlap.
  const [asks, set_asks] = useState(!field && filter_group.active_filters.at(-1) === filter);

  // The field is read back from the filter after `setField`, not taken from `chosen`: if the
  // filter has none afterwards, there is nothing to focus.
  const choose = (chosen: FieldModel) => {
    filter.setField(chosen);
    if (!filter.field) return;
    // Focus is kept in two places, the name in the state that the rows share and a flag on the
    // field itself, so both are set.
    focus.setFocus(filter.field.name);
    filter.field.set_focus(true);
  };
  // `hide_modifiers` leaves just the value input, and a required filter has no remove button. The
  // value input is keyed by the field's name, so choosing another field mounts a new input instead
  // of keeping the state of the former one.
  return (
    <View style={styles.row}>
      {filter.hide_modifiers ? null : (
        <View style={styles.pickers}>
          {filter.required ? null : (
            <IconButton
              name="remove-circle"
              size={20}
              color="warning"
              label={`${translate('Remove filter')} ${filter.label}`}
              containerStyle={styles.remove}
              repeats="remove filter"
              onPress={() => removeFilter(filter)}
            />
          )}
          <PickerBox style={styles.field}>
            <Select
              options={filter.field_options}
              value={field ? field.description : ''}
              rec_name="description"
              dialog_title={translate('Seleccione Campo')}
              placeholder={translate('Seleccione Campo')}
              isDisabled={!!field && filter.is_field_readonly}
              state_attrs={{}}
              default_open={asks}
              reset_modal={() => set_asks(false)}
              onChange={choose}
            />
          </PickerBox>
          {field ? (
            <PickerBox style={whole_rows ? styles.whole : styles.operator}>
              <Select
                options={filter.operator_options.map(each => ({ ...each, label: translate(each.label) }))}
                value={operator ? translate(operator.label) : ''}
                rec_name="label"
                dialog_title={translate('Seleccione Operador')}
                placeholder={translate('Seleccione operador')}
                isDisabled={filter.is_operator_readonly}
                state_attrs={{}}
                onChange={({ value }: SelectionOption) => filter.setOperator(getOperator(String(value)))}
              />
            </PickerBox>
          ) : null}
        </View>
      )}
      {field ? <Field key={field.name} field={field} record={record} {...focus} /> : null}
    </View>
  );
});

/**
 * On a shared line, the field and the operator split the free width 3 to 2, so of 500 points they
 * get about 300 and 200. `whole` asks for the full width, and `flexWrap` then puts the operator on
 * a line of its own.
 */
const styles = StyleSheet.create({
  row: { gap: spacing.sm },
  pickers: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: spacing.sm },
  remove: { marginLeft: to_edge(20), marginRight: to_edge(36) },
  field: { flex: 3 },
  operator: { flex: 2 },
  whole: { width: '100%' },
});
