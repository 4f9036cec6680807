/*
 * Draws a chat from the state of a `ChatController` and hands the user's messages back to it.
 * `Conversation` groups the entries, gives each group to `Item`, and puts either `Composer` or a
 * notice about a background task below them. The unsent text lives in the manager, while the
 * scroll position is tracked here in a ref. `BasePrompt` and `TouchedRecordsList` fit these views
 * to the props that the core passes.
 */
import { runInAction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { type KeyboardEvent, useEffect, useMemo, useRef } from 'react';
import { is_object } from '../core/session/requests/answers';
import { in_background } from '../core/session/requests/background';
import { type ChatController, groupChatEntries, groupTurnActivity, type WebComponents } from '../core/web';
import { Item } from './entries';
import { Button } from './kit';

/** Scrolls to the newest entry, unless the user has scrolled up. */
function useEnd(changed: unknown) {
  const box = useRef<HTMLDivElement>(null);
  // A ref, because scrolling needn't redraw anything. It starts as true, so the first draw goes to
  // the end.
  const at_end = useRef(true);
  // Runs after the new entries are in the page, so `scrollHeight` includes them, while `at_end`
  // still tells where the user was before they came.
  useEffect(() => {
    if (at_end.current) box.current?.scrollTo({ top: box.current.scrollHeight });
  }, [changed]);
  const onScroll = () => {
    const { scrollTop = 0, clientHeight = 0, scrollHeight = 0 } = box.current ?? {};
    // With a height of 1000 and 400 visible, a `scrollTop` of 570 leaves 30 and counts as the end;
    // 500 leaves 100, and new entries then don't move the view.
    at_end.current = scrollHeight - scrollTop - clientHeight < 40;
  };
  return { ref: box, onScroll };
}

const Composer = observer(({ manager }: { manager: ChatController }) => {
  // The unsent text is shared by all views of the conversation, and outlives this page.
  const { unsent, awaiting_human, capabilities } = manager;
  const { text } = unsent;
  // A run that can't be cancelled doesn't block the input: the user may send another message
  // meanwhile.
  const busy = !!capabilities.cancel && !!manager.generating;
  const can_send = !!text.trim() && !busy;

  async function send() {
    if (!can_send) return;
    // Keeps the draft object across the wait, since `give_back` needs it after a refusal. A
    // rejected promise counts as a refusal too.
    const draft = unsent.take_draft();
    const result = await manager.submit(draft.text.trim()).catch(() => ({ refused: true }));
    // A refused message isn't part of the conversation, so its text returns to the input.
    if (is_object(result) && result.refused) unsent.give_back(draft);
  }
  function on_key(event: KeyboardEvent) {
    // Shift+Enter makes a new line, and an Enter during composition only confirms the characters
    // of an input method. Any other Enter is kept from adding a line, even when nothing can be
    // sent.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void send();
  }
  return (
    <div className="composer">
      <textarea
        aria-label="Message"
        rows={1}
        placeholder={awaiting_human ? 'Answer above, or here' : 'Message…'}
        value={text}
        onChange={({ target }) => runInAction(() => (unsent.text = target.value))}
        onKeyDown={on_key}
      />
      {busy ? (
        <Button onClick={() => in_background(manager.cancel_current_run?.())}>Stop</Button>
      ) : (
        <Button color="primary" disabled={!can_send} onClick={() => void send()}>
          Send
        </Button>
      )}
    </div>
  );
});

/** A conversation with an agent, or a room of several users. */
export const Conversation = observer(({ manager, again }: { manager: ChatController; again(): unknown }) => {
  const { entries, loading_session, load_failed, generating } = manager;
  // The memo and `useEnd` both compare by identity. A redraw for another reason, such as a change
  // of `generating`, keeps the same `items` and doesn't scroll.
  const items = useMemo(() => groupTurnActivity(groupChatEntries(entries)), [entries]);
  return (
    <div className="conversation">
      <div className="transcript" {...useEnd(items)}>
        {loading_session && !entries.length ? <div className="activity">Loading…</div> : null}
        {load_failed ? (
          <div>
            The conversation could not be loaded. <Button onClick={again}>Try again</Button>
          </div>
        ) : null}
        {items.map((item, place) => (
          <Item
            key={item.group_key ?? ('id' in item && item.id ? item.id : place)}
            item={item}
            manager={manager}
          />
        ))}
        {generating ? (
          <div role="status" className="activity">
            The agent is at work…
          </div>
        ) : null}
      </div>
      {manager.is_background_task_session ? (
        <div className="composer">
          <span>This task can’t be written to.</span>
          <Button onClick={() => manager.open_background_coordinator?.()}>
            Open the agent that launched it
          </Button>
        </div>
      ) : (
        <Composer manager={manager} />
      )}
    </div>
  );
});

export const BasePrompt: WebComponents['BasePrompt'] = ({ agent_manager: manager }) => (
  <Conversation manager={manager} again={() => in_background(manager.start_session())} />
);

export const TouchedRecordsList: WebComponents['TouchedRecordsList'] = observer(
  ({ agent_manager: { sessions_store: store, session_uuid, generating } }) => {
    // Asks for the records when a session is shown and again when a run ends, as `generating`
    // turns false. It must stand before the early return, or an empty list would never be filled.
    useEffect(() => {
      if (session_uuid && !generating) void store.refresh_touched(session_uuid);
    }, [store, session_uuid, generating]);
    const { touched_records: records } = store;
    if (!session_uuid || !records.length) return null;
    return (
      <details className="touched">
        <summary>Records changed: {records.length}</summary>
        <ul>
          {records.map(({ model, id, action = 'write' }, place) => (
            <li key={place}>
              {model} #{id} ({action})
            </li>
          ))}
        </ul>
      </details>
    );
  },
);
