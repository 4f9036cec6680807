/*
 * Draws the page of chat rooms beside the picked conversation, and the panel with the chat about
 * one record. Rooms makes its own manager and reads the list again on a timer, while RecordChat
 * takes its manager from the screen. Both draw the conversation through Room and dispose of the
 * manager in the cleanup of their effect.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useState } from 'react';
import { title_of } from '../core/agents/rooms/names';
import { in_background, one_at_a_time } from '../core/session/requests/background';
import { ChatRoomManager, type Screen, SessionContext } from '../core/web';
import { Conversation } from './conversation';
import { Button, Failure } from './kit';

/** Milliseconds between two reads of the list of rooms. */
const list_interval = 10_000;

/** In a narrow window an opened conversation lies below the list, out of sight. */
const into_view = (pane: HTMLElement | null) => pane?.scrollIntoView();

const Room = ({ manager }: { manager: ChatRoomManager }) => (
  <Conversation manager={manager} again={() => in_background(manager.read_again())} />
);

export const Rooms = observer(({ open }: { open: string | null }) => {
  const connection = useContext(SessionContext);
  // The manager is made once and outlives redraws. A change of `open` does not make another: the
  // effect disposes of this one and then uses it again.
  const [manager] = useState(() => new ChatRoomManager({ connection }, { anchor: { kind: 'standalone' } }));
  const may_chat = !!connection.user_context && !!connection.user_context.chat_enabled;
  useEffect(() => {
    // The effect has its own test for permission, because hooks run before the early return below
    // and would otherwise load rooms for an account without chat.
    if (!may_chat) return;
    const load = one_at_a_time(() => manager.load_inbox());
    if (open) manager.switch_session(open);
    load();
    const timer = setInterval(load, list_interval);
    // The timer stops before the manager is disposed of, so no later tick starts another read.
    return () => {
      clearInterval(timer);
      manager.dispose();
    };
  }, [manager, open, may_chat]);
  if (!may_chat) return <div className="quiet">Chat is not enabled for your account.</div>;

  const { sessions, active_session_uuid: active, loading_sessions, load_failed } = manager;
  // This stands in for the list only while it is empty. If a later read fails, the rooms that are
  // already known stay on show.
  const nothing = load_failed ? (
    <Failure text="The rooms could not be loaded." again={() => in_background(manager.load_inbox())} />
  ) : (
    <div className="quiet">{loading_sessions ? 'Loading…' : 'No rooms'}</div>
  );
  // The pane's key is the active room, so another pick mounts a new element and React calls its
  // ref, which scrolls to it. The ref function keeps its identity, so a plain redraw does not
  // scroll.
  return (
    <div className="beside">
      <nav aria-label="Rooms">
        {sessions.length ? null : nothing}
        {sessions.map(room => (
          <button
            key={room.uuid}
            type="button"
            aria-current={room.uuid === active}
            onClick={() => manager.switch_session(room.uuid)}
          >
            {title_of(room)}
            {room.unread ? <b> · new</b> : null}
          </button>
        ))}
      </nav>
      {active ? (
        <div key={active} ref={into_view}>
          <Room manager={manager} />
        </div>
      ) : (
        <div className="quiet">Pick a room.</div>
      )}
    </div>
  );
});

/** The chat rooms about one record. */
export const RecordChat = observer(({ screen, record_id }: { screen: Screen; record_id: number }) => {
  // The effect depends on which manager this returns: another one makes it dispose of the former
  // and load the sessions of the new one.
  const manager = screen.get_chat_manager(record_id);
  useEffect(() => {
    in_background(manager.load_sessions());
    return () => manager.dispose();
  }, [manager]);
  return (
    <aside ref={into_view} aria-label="Chat">
      <header className="bar">
        <b>Chat</b>
        <Button onClick={() => screen.toggle_chat()}>Close</Button>
      </header>
      <Room manager={manager} />
    </aside>
  );
});
