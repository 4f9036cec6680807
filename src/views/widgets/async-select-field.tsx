import { observer } from 'mobx-react-lite';
import type { Many2OneField } from '../../../core/fields/many2one';
import { related_rows } from '../../../core/fields/related';
import type { RelatedRow, RelationOption } from '../../../core/fields/types';
import type { Record } from '../../../core/records/record/record';
import { same_id } from '../../../core/session/requests/answers';
import { is_id } from '../../../core/session/requests/reading';
import { OptionsNotice } from './options-notice';
import { Select } from './select';
import { text_of } from './text-of';
import { emptier, type WidgetProps } from './types';
import { useOptions } from './use-options';

type Props = Pick<WidgetProps, 'field' | 'record' | 'state_attrs' | 'onChange'> & { multi?: boolean };

type Target = RelationOption | RelatedRow;
const id_text = (option: Target) => String(option.id);
/** Shown for a linked record whose name could not be loaded, or that the user may not see. */
const name_by_id = (id: unknown) => `#${id}`;

/** All linked records, including those without a name: "OK" unlinks every record that is missing here. */
function linked(field: Many2OneField, record: Record, options: readonly Target[]): Target[] {
  const named = related_rows([field.get_value(record)].flat());
  const ids = record.get_value(field.name);
  if (!Array.isArray(ids)) return named;
  const known = [...options, ...named];
  return ids
    .filter(is_id)
    .map(id => known.find(target => same_id(target.id, id)) ?? { id, rec_name: name_by_id(id) });
}

/** Lets the user choose one or several records of another model, from the options that the server sends. */
export const AsyncSelectField = observer((props: Props) => {
  const { record, state_attrs, onChange, multi } = props;
  const field = props.field as Many2OneField;
  const { options, status, load_again } = useOptions(field, record, !state_attrs.readonly);

  const chosen = linked(field, record, options);
  // Keep linked records in the list even if the server no longer offers them: "OK" would unlink them unnoticed.
  const others = multi
    ? chosen.filter(target => !options.some(option => id_text(option) === id_text(target)))
    : [];
  const choose = (choice: Target | Target[]) => {
    const as_named = (target: Target) => (target.rec_name === name_by_id(target.id) ? target.id : target);
    if (field.is_linked(choice, record)) {
      record.ask_again();
    } else {
      onChange(Array.isArray(choice) ? choice.map(as_named) : choice, choice);
    }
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
      notice={status === 'ready' ? undefined : <OptionsNotice {...{ field, status, load_again }} />}
      onModalOpen={() => {
        field.set_focus(true);
        // The list shows the cached options until the server's answer replaces them.
        if (status !== 'loading') load_again();
      }}
      onEmpty={emptier(props)}
      {...(multi ? { multi: true, onChange: choose } : { onChange: choose })}
    />
  );
});
