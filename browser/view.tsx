import { observer } from 'mobx-react-lite';
import { type ChangeEvent, Component, type ReactNode, useEffect, useId, useState } from 'react';
import type { Button as ButtonField } from '../core/fields/button';
import type { Field } from '../core/fields/field/field';
import type { Record as DataRecord } from '../core/records/record/record';
import type { CustomViewRegistry } from '../core/session/custom-views';
import { remove_screen } from '../core/session/screen-group';
import { ask_before_leaving } from '../core/session/unsaved-work';
import { FormButton, Modal, type Screen } from '../core/web';
import { Failure } from './kit';

const FormField = observer(({ field, record }: { field: Field; record: DataRecord }) => {
  const id = useId();
  const { invisible, readonly, required } = field.get_state_attrs(record);
  if (invisible) return null;
  if (field.type === 'button')
    return (
      <FormButton state_attrs={{ readonly }} onClick={() => (field as ButtonField).execute(record)}>
        {field.description}
      </FormButton>
    );
  if ((field.type !== 'char' && field.type !== 'text') || readonly)
    return (
      <dl>
        <div>
          <dt>{field.description}</dt>
          <dd>{field.get_string_value(record) || '–'}</dd>
        </div>
      </dl>
    );
  const options = {
    id,
    value: String(field.get_value(record) ?? ''),
    required,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      void field.set_value(target.value, record),
  };
  return (
    <div>
      <label htmlFor={id}>{field.description}</label>
      {field.type === 'text' ? (
        <textarea rows={4} {...options} />
      ) : (
        <input type={field.hide_value ? 'password' : 'text'} {...options} />
      )}
    </div>
  );
});

const Form = observer(({ screen }: { screen: Screen }) => {
  const record = screen.active_record;
  if (!record) return <div className="quiet">{screen.data.loading ? 'Loading…' : 'No record'}</div>;
  const fields = screen.fields.filter(field => field.visible && !['group', 'notebook'].includes(field.type));
  const button = fields.find(field => field.type === 'button') as ButtonField | undefined;
  return (
    <form
      className="form"
      onSubmit={event => {
        event.preventDefault();
        void button?.execute(record);
      }}
    >
      {fields.map(field => (
        <FormField key={field.id} field={field} record={record} />
      ))}
      {/* Enter in an input presses the first button. */}
      <input type="submit" hidden />
    </form>
  );
});

const List = observer(({ screen }: { screen: Screen }) => {
  const { records, loading } = screen.data;
  const fields = screen.fields.filter(field => field.visible && field.type !== 'button');
  if (!records.length) return <div className="quiet">{loading ? 'Loading…' : 'No records'}</div>;
  return (
    <table className="list">
      <thead>
        <tr>
          {fields.map(field => (
            <th key={field.id}>{field.description}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {records.map(record => (
          <tr key={record.id}>
            {fields.map(field => (
              <td key={field.id}>{field.get_string_value(record)}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
});

/** Somebody's component that fails must not take the page with it. */
class Guard extends Component<{ children: ReactNode }> {
  override state: { failure?: unknown } = {};
  static getDerivedStateFromError(failure: unknown) {
    return { failure };
  }
  override render() {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    const text = `This view has failed: ${(failure as Error).message ?? failure}`;
    return <Failure text={text} again={() => this.setState({ failure: undefined })} />;
  }
}

/** Draws a view with the component of its package, as soon as that is there. */
const CustomView = observer(({ screen }: { screen: Screen }) => {
  const { custom_package } = screen.view;
  const { custom_views_channel: channel } = screen.group;
  const registry = screen.group.custom_views as CustomViewRegistry | false;
  const entry = registry && custom_package ? registry.get(custom_package.key, channel) : null;
  const [tries, set_tries] = useState(0);
  const is_there = !!entry;
  const [failure, set_failure] = useState('');
  useEffect(() => {
    if (!registry || !custom_package || (is_there && !tries)) return;
    set_failure('');
    registry
      .ensure(custom_package, channel, { view_id: screen.view.id })
      .catch(error => set_failure(error.message));
  }, [registry, custom_package, channel, is_there, tries]);

  if (entry?.status === 'ok' && entry.Component)
    return (
      <Guard key={entry.hash}>
        <entry.Component screen={screen} />
      </Guard>
    );
  const message = entry?.message || failure;
  if (!message) return <div className="quiet">Loading…</div>;
  return <Failure text={message} again={() => set_tries(tries + 1)} />;
});

const kinds = new Map([
  ['form', Form],
  ['list', List],
  ['spreadsheet', List],
  ['custom', CustomView],
]);

/** A screen, and the dialogs that it has opened. */
export const View_ = observer(({ screen }: { screen: Screen }) => {
  const Kind = kinds.get(screen.type);
  return (
    <>
      {Kind ? <Kind screen={screen} /> : <div className="quiet">Not supported view</div>}
      {[...screen.modal_childs.screens.values()].map(child => (
        <Modal
          key={child.id}
          open
          paper
          onRequestClose={() => ask_before_leaving(child, () => remove_screen(child))}
        >
          <View_ screen={child} />
        </Modal>
      ))}
    </>
  );
});
