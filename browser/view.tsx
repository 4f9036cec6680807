/*
 * Draws a screen with the component for its type, and above it a dialog for each child screen. A
 * dialog draws its own screen through View_ again, so dialogs can nest to any depth. Custom views
 * take a longer way: the registry loads their package, and the component is drawn inside a
 * boundary once its entry is ready.
 */
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { Boundary } from '../core/providers/boundary';
import type { CustomViewEntry, CustomViewRegistry } from '../core/screens/custom-views';
import { ask_before_leaving, records_in } from '../core/session/unsaved-work';
import { Modal, type Screen } from '../core/web';
import { Form } from './form';
import { Button, Failed, Failure } from './kit';
import { List } from './list';

/** The component of a package need not observe anything, so it is drawn again when the screen gets other records. */
const Drawn = observer(({ screen, component: Component }: DrawnProps) => {
  // Reading the length inside an observer is what subscribes this component to the list. The value
  // is not needed, but without the read a change in the records would not redraw the package's
  // component.
  void records_in(screen).length;
  return <Component screen={screen} />;
});
interface DrawnProps {
  screen: Screen;
  component: NonNullable<CustomViewEntry['Component']>;
}

/** Draws a custom view once the component of its package is loaded. */
const CustomView = observer(({ screen }: { screen: Screen }) => {
  const { custom_package } = screen.view;
  const { custom_views_channel: channel } = screen.group;
  const registry = screen.group.custom_views as CustomViewRegistry | false;
  const entry = registry && custom_package ? registry.get(custom_package.key, channel) : null;
  const [tries, set_tries] = useState(0);
  // The effect depends on whether an entry exists, not on the entry itself, so a new status of the
  // same entry does not start another load.
  const is_there = !!entry;
  const [failure, set_failure] = useState('');
  useEffect(() => {
    // On the first try an existing entry is left alone, even a failed one. After a retry `tries`
    // is at least 1, so ensure is called although the entry is there.
    if (!registry || !custom_package || (is_there && !tries)) return;
    set_failure('');
    registry
      .ensure(custom_package, channel, { view_id: screen.view.id })
      .catch(error => set_failure(error.message));
  }, [registry, custom_package, channel, is_there, tries]);

  if (entry?.status === 'ok' && entry.Component)
    return (
      <Boundary subject={entry} instead={Failed}>
        <Drawn screen={screen} component={entry.Component} />
      </Boundary>
    );
  // The message of the entry goes before that of a rejected load. With neither, the package still
  // counts as loading.
  const message = entry?.message || failure;
  if (!message) return <div className="quiet">Loading…</div>;
  return <Failure text={message} again={() => set_tries(tries + 1)} />;
});

/**
 * A spreadsheet is drawn as a list. A type without an entry here gets the message about an
 * unsupported view.
 */
const kinds = new Map([
  ['form', Form],
  ['list', List],
  ['spreadsheet', List],
  ['custom', CustomView],
]);

const Dialog = observer(({ screen }: { screen: Screen }) => {
  // The button and the modal's own close request share this function, so both ask about unsaved
  // work before the screen goes back.
  const close = () => ask_before_leaving(screen, () => screen.back_to_list());
  return (
    <Modal open paper className="dialog" onRequestClose={close}>
      <header className="bar">
        <b>{screen.title}</b>
        <Button onClick={close}>Close</Button>
      </header>
      <View_ screen={screen} />
    </Modal>
  );
});

/** Draws a screen and the dialogs that it has opened. */
export const View_ = observer(({ screen }: { screen: Screen }) => {
  const Kind = kinds.get(screen.type);
  return (
    <>
      {Kind ? <Kind screen={screen} /> : <div className="quiet">Not supported view</div>}
      {[...screen.modal_childs.screens.values()].map(child => (
        <Dialog key={child.id} screen={child} />
      ))}
    </>
  );
});
