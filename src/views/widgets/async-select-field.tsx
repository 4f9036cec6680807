import { observer } from 'mobx-react-lite';
import { Text } from 'react-native';
import type { Many2OneField } from '../../../core/fields/many2one';
import { related_rows } from '../../../core/fields/related';
import type { RelatedRow, RelationOption } from '../../../core/fields/types';
import { useTranslate } from '../../shell/translate';
import { typography, useTokens } from '../../ui';
import { Select } from './select';
import { text_of } from './text-of';
import type { WidgetProps } from './types';
import { useOptions } from './use-options';

type Props = Pick<WidgetProps, 'field' | 'record' | 'state_attrs' | 'onChange'> & {
  onBlur: WidgetProps['handleFieldBlur'];
  multi?: boolean;
};

type Target = RelationOption | RelatedRow;
const id_text = (option: Target) => String(option.id);

/** One or several records of another model, chosen from what the server offers. */
export const AsyncSelectField = observer(
  ({ field: given, record, state_attrs, onChange, onBlur, multi }: Props) => {
    const field = given as Many2OneField;
    const translate = useTranslate();
    const { colors } = useTokens();
    const { options, status, load_again } = useOptions(field, record, !state_attrs.readonly);

    const chosen = related_rows([field.get_value(record)].flat());
    // A target that is no longer on offer stays in the list: "OK" would drop it unseen.
    const others = multi
      ? chosen.filter(target => !options.some(option => id_text(option) === id_text(target)))
      : [];
    const is_offline = !!field.layout_screen?.connection.offline_mode;
    const failure = is_offline
      ? 'You are offline, and this list is not on this device.'
      : "The list couldn't be read.";
    const missing = status === 'loading' ? 'Loading...' : status === 'failed' && failure;
    const choose = (choice: Target | Target[]) => {
      onChange(choice);
      onBlur(undefined, choice);
      field.focus_next_field();
    };
    return (
      <Select<Target>
        options={others.length ? [...others, ...options] : options}
        value={text_of(field, record)}
        rec_name="rec_name"
        dialog_title={field.description}
        state_attrs={state_attrs}
        picked={chosen}
        item_key={id_text}
        empty={
          missing ? (
            <Text style={[typography.body, { color: colors.text.muted }]}>{translate(missing)}</Text>
          ) : undefined
        }
        onModalOpen={() => {
          field.set_focus(true);
          if (status === 'failed') load_again();
        }}
        {...(multi ? { multi: true, onChange: choose } : { onChange: choose })}
      />
    );
  },
);
