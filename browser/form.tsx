/*
 * Draws the active record of a screen as a form. `Form` chooses the fields and puts saving and
 * workflow steps at the foot; `FormField` asks the field for its state in this record and becomes
 * a button, a plain text or an input. Each keystroke goes into the record at once through
 * `read_text` and `set_value`, while saving is a separate action. The only local state is the text
 * as typed, kept until the input loses focus.
 */
import { observer } from 'mobx-react-lite';
import { type ChangeEvent, useId, useState } from 'react';
import type { Button as ButtonField } from '../core/fields/button';
import type { Field } from '../core/fields/field/field';
import { lacks_record } from '../core/records/group/loading';
import type { Record } from '../core/records/record/record';
import { shown_record } from '../core/records/record/replacing';
import { in_background } from '../core/session/requests/background';
import { FormButton, type Screen } from '../core/web';
import { Button, Failure, text_of } from './kit';
import { Html } from './markup';

/**
 * Values of these types hold markup, so they are drawn through `Html` rather than as text with
 * visible tags.
 */
const formatted = new Set(['html', 'content_text']);

const FormField = observer(({ field, record }: { field: Field; record: Record }) => {
  const id = useId();
  const [typed, set_typed] = useState('');
  const { invisible, readonly, required } = field.get_state_attrs(record);
  // Must stay below the hooks: a field can become invisible between draws, and React needs the
  // same hooks each time.
  if (invisible) return null;
  if (field.type === 'button')
    return (
      <FormButton
        color={field.screen?.default_save_action ? 'transparent_border' : 'primary'}
        state_attrs={{ readonly }}
        onClick={() => in_background((field as ButtonField).execute(record))}
      >
        {field.description}
      </FormButton>
    );
  // Only `char` and `text` have an input here. Other types are shown as text even when the record
  // would allow a change, with a dash for an empty value.
  if ((field.type !== 'char' && field.type !== 'text') || readonly) {
    const text = text_of(field, record) || '–';
    return (
      <dl>
        <div>
          <dt>{field.description}</dt>
          <dd>{formatted.has(field.type) ? <Html html={text} /> : text}</dd>
        </div>
      </dl>
    );
  }
  const error = record._errors[field.name];
  // An empty value becomes '', which keeps the input controlled. After typing "ab " the record has
  // "ab"; both read the same, so the input keeps the blank. If something else sets "xy", they
  // differ and the record's value wins.
  const value = String(field.get_value(record) ?? '');
  const options = {
    id,
    // The record has the text without blanks at its ends, but the user may be about to type the next word.
    value: field.read_text(typed, record) === value ? typed : value,
    required,
    'aria-invalid': !!error,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => {
      set_typed(target.value);
      // A reload or a save since the last draw may have replaced the record.
      const edited = shown_record(record);
      // The text is both read and stored with the replacing record. `Promise.resolve` is needed
      // because `set_value` may return something other than a promise.
      in_background(Promise.resolve(field.set_value(field.read_text(target.value, edited), edited)));
    },
    // Dropping the typed text makes the input show the record's own value again.
    onBlur: () => set_typed(''),
  };
  return (
    <div>
      <label htmlFor={id}>{field.description}</label>
      {field.type === 'text' ? (
        <textarea rows={4} {...options} />
      ) : (
        <input type={field.hide_value ? 'password' : 'text'} {...options} />
      )}
      {error ? <div className="error">{error === 'required' ? 'Required' : String(error)}</div> : null}
    </div>
  );
});

/** The form of a record: edits texts, saves, and runs steps of its workflow. */
export const Form = observer(({ screen }: { screen: Screen }) => {
  const { active_record: record, data, workflow, default_save_action: save, processing } = screen;
  // Stands before the check for a missing record, so that a failed load offers another try instead
  // of "No record".
  if (lacks_record(data))
    return <Failure text="The record could not be loaded." again={() => in_background(screen.do_search())} />;
  if (!record) return <div className="quiet">{data.loading ? 'Loading…' : 'No record'}</div>;
  // Holds all steps, not just the visible ones, so a hidden step doesn't turn up among the fields.
  // Without a workflow it is empty, and button fields are drawn in their place in the form.
  const steps: readonly Field[] = workflow ? workflow.buttons : [];
  const fields = screen.fields.filter(
    field => field.visible && !['group', 'notebook'].includes(field.type) && !steps.includes(field),
  );
  return (
    <div className="form">
      {fields.map(field => (
        <FormField key={field.id} field={field} record={record} />
      ))}
      <div className="choices form-foot">
        {save && !screen.readonly ? (
          <Button color="primary" disabled={!!processing} onClick={() => in_background(save.execute())}>
            Save
          </Button>
        ) : null}
        {(workflow ? workflow.visible_buttons : []).map(button => (
          <Button
            key={button.name}
            disabled={!!processing}
            onClick={() => in_background(button.execute(record))}
          >
            {button.description}
          </Button>
        ))}
      </div>
    </div>
  );
});
