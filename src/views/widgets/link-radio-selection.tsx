import { observer } from 'mobx-react-lite';
import { useEffect } from 'react';
import type { Many2OneField } from '../../../core/fields/many2one';
import { related_rows } from '../../../core/fields/related';
import { OptionsNotice } from './options-notice';
import { RadioSelection } from './radio-selection';
import { emptier, error_of, type WidgetProps } from './types';
import { useOptions } from './use-options';

/** Shows the options of a relation as radio buttons, for relations with few options. */
export const LinkRadioSelection = observer((props: WidgetProps) => {
  const { record, state_attrs, onChange, noLabel, show_tooltip, show_resources } = props;
  const field = props.field as Many2OneField;
  const { options, status, load_again } = useOptions(field, record);
  const is_loaded = status === 'ready';
  // These options are always visible. So show the cached ones, and load them again for each record.
  useEffect(() => {
    if (is_loaded) load_again();
  }, [is_loaded, record]);
  // Until the options are loaded, show only the current value.
  const shown = options.length || is_loaded ? options : related_rows([field.get_value(record)].flat());
  if (!shown.length && status !== 'failed') return null;
  return (
    <RadioSelection
      options={shown}
      notice={is_loaded ? undefined : <OptionsNotice {...{ field, status, load_again }} />}
      value={field.get_value(record, true)}
      keyExtractor={option => option.id}
      onSelect={option => onChange(option, option)}
      onEmpty={state_attrs.readonly ? undefined : emptier(props)}
      state_attrs={state_attrs}
      label={noLabel || field.hide_label ? undefined : field.description}
      error={error_of(field, record)}
      field={field}
      record={record}
      show_tooltip={show_tooltip}
      show_resources={show_resources}
    />
  );
});
