import { observer } from 'mobx-react-lite';
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { buildWizardPayloadList, resolveHitlQuestionSteps } from '../core/agents/question-steps';
import { isRecord } from '../core/session/answers';
import {
  type AgentManager,
  type ChatDisplayItem,
  type ChatEntryClick,
  type ConversationEntry,
  groupChatEntries,
  groupTurnActivity,
  type WebComponents,
} from '../core/web';
import { Button } from './kit';
import { Markup } from './markup';

interface EntryProps {
  entry: ConversationEntry;
  manager: AgentManager;
}

/** A choice that got lost is open again: the manager sees to that. */
function answer({ entry, manager }: EntryProps, choice: Partial<ChatEntryClick>) {
  manager
    .on_entry_click({ ...entry, ...choice })
    .catch(error => console.warn('The answer was not taken', error?.message));
}

const is_open = ({ status }: ConversationEntry) => !status || status === 'pending';

function Question(props: EntryProps) {
  const { entry } = props;
  const { content, questions, options, allow_text } = entry;
  const steps = useMemo(
    () => resolveHitlQuestionSteps(content, questions, options, allow_text),
    [content, questions, options, allow_text],
  );
  const [texts, set_texts] = useState<readonly string[]>([]);
  const type = (place: number, text: string) =>
    set_texts(steps.map((_, at) => (at === place ? text : (texts[at] ?? ''))));
  const open = is_open(entry);
  const single = steps.length === 1;
  const is_ready = steps.every((_, place) => texts[place]?.trim());

  function submit() {
    if (single) return answer(props, { text_response: texts[0] });
    const answers = texts.map(text => ({ text: text.trim() }));
    answer(props, { hitl_wizard_answers: buildWizardPayloadList(steps, answers) });
  }
  return (
    <div className="asks">
      {steps.map((step, place) => (
        <div key={step.id} style={{ display: 'grid', gap: 8 }}>
          <b>{step.question}</b>
          <div className="choices">
            {step.options.map(option => (
              <Button
                key={option.id}
                disabled={!open}
                color={
                  !single && texts[place] === (option.label || option.id) ? 'primary' : 'transparent_border'
                }
                onClick={() =>
                  single ? answer(props, { selected_option: option }) : type(place, option.label || option.id)
                }
              >
                {option.label || option.id}
              </Button>
            ))}
          </div>
          {open && step.allow_text ? (
            <input
              aria-label={step.question}
              placeholder="Or type your answer…"
              value={texts[place] ?? ''}
              onChange={event => type(place, event.target.value)}
            />
          ) : null}
        </div>
      ))}
      {open ? (
        <Button color="primary" disabled={!is_ready} onClick={submit}>
          Answer
        </Button>
      ) : (
        <span className="activity">Answered</span>
      )}
    </div>
  );
}

const outcomes = new Map<unknown, string>([
  ['done', 'Approved'],
  ['revised', 'Changes requested'],
]);

function Approval(props: EntryProps) {
  const { entry } = props;
  const [wish, set_wish] = useState('');
  const has_plan = !!entry.plan_id;
  return (
    <div className="asks">
      <Markup text={entry.content} />
      {is_open(entry) ? (
        <input
          aria-label={has_plan ? 'Changes' : 'Reason'}
          placeholder={has_plan ? 'What should change? (optional)' : 'Optional reason…'}
          value={wish}
          onChange={event => set_wish(event.target.value)}
        />
      ) : (
        <span className="activity">{outcomes.get(entry.status) ?? 'Rejected'}</span>
      )}
      <div className="choices">
        {has_plan ? (
          <Button onClick={() => answer(props, { hitl_action: 'open_plan' })}>Open plan</Button>
        ) : null}
        {is_open(entry) ? (
          <>
            <Button color="primary" onClick={() => answer(props, { hitl_action: 'approve' })}>
              Approve
            </Button>
            <Button
              onClick={() =>
                answer(
                  props,
                  has_plan
                    ? { hitl_action: 'request_changes', feedback: wish }
                    : { hitl_action: 'reject', reason: wish },
                )
              }
            >
              {has_plan ? 'Request changes' : 'Reject'}
            </Button>
          </>
        ) : null}
      </div>
    </div>
  );
}

function Message(props: EntryProps) {
  const { entry, manager } = props;
  const { role, content, delivery } = entry;
  switch (entry.content_type) {
    case 'hitl_question':
      return <Question {...props} />;
    case 'hitl_approval':
      return <Approval {...props} />;
    case 'attachment':
      return (
        <div className={role === 'user' ? 'own' : undefined}>
          <Button onClick={() => answer(props, {})}>{entry.attachment_name || 'File'}</Button>
        </div>
      );
    case 'view_link':
      return entry.url ? (
        <div>
          <Button onClick={() => answer(props, { view_link_action: 'open_tab' })}>
            {entry.summary || 'Open view'}
          </Button>
        </div>
      ) : (
        <div>{entry.summary}</div>
      );
    case 'user_action':
      return (
        <div className="asks">
          {is_open(entry) ? content : entry.success_message || content}
          {is_open(entry) ? <Button onClick={() => answer(props, {})}>Ok</Button> : null}
        </div>
      );
  }
  if (!content) return null;
  if (role !== 'user') return <Markup text={content} />;
  return (
    <div className="own">
      <Markup text={content} />
      {delivery === 'failed' ? (
        <>
          <span className="activity">Not sent. </span>
          <Button onClick={() => void manager.resend_entry(entry)}>Try again</Button>
        </>
      ) : null}
    </div>
  );
}

function Item({ item, manager }: { item: ChatDisplayItem; manager: AgentManager }) {
  const activity = (text?: string | null) => (text ? <div className="activity">{text}</div> : null);
  switch (item.type) {
    case 'turn_activity':
      return activity(
        item.current_tool
          ? `${item.current_tool}…`
          : `${item.tool_count} ${item.tool_count === 1 ? 'step' : 'steps'}${item.error_count ? `, ${item.error_count} failed` : ''}`,
      );
    case 'delegation_group':
      return activity(`${item.teammate_name || 'A teammate'} ${item.is_done ? 'has helped' : 'is at work…'}`);
    case 'narration':
    case 'system_line':
      return activity(item.thought || item.content);
    case 'feedback':
    case 'feedback_group':
      return null;
    default:
      return <Message entry={item} manager={manager} />;
  }
}

/** Keeps the newest in view, unless somebody reads further up. */
function useEnd(changed: unknown) {
  const box = useRef<HTMLDivElement>(null);
  const at_end = useRef(true);
  useEffect(() => {
    if (at_end.current) box.current?.scrollTo({ top: box.current.scrollHeight });
  }, [changed]);
  const onScroll = () => {
    const { scrollTop = 0, clientHeight = 0, scrollHeight = 0 } = box.current ?? {};
    at_end.current = scrollHeight - scrollTop - clientHeight < 40;
  };
  return { ref: box, onScroll };
}

const Composer = observer(({ manager }: { manager: AgentManager }) => {
  const [text, set_text] = useState('');
  const { loading, awaiting_human } = manager;
  const can_send = !!text.trim() && !loading;

  async function send() {
    if (!can_send) return;
    set_text('');
    const result = await manager.submit(text.trim()).catch(() => ({ refused: true }));
    // It never became part of the conversation.
    if (isRecord(result) && result.refused) set_text(now => now || text);
  }
  function on_key(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void send();
  }
  return (
    <div className="composer">
      <textarea
        aria-label="Message"
        rows={1}
        placeholder={awaiting_human ? 'Answer above to go on' : 'Message the agent…'}
        value={text}
        onChange={event => set_text(event.target.value)}
        onKeyDown={on_key}
      />
      {loading ? (
        <Button onClick={() => void manager.cancel_current_run()}>Stop</Button>
      ) : (
        <Button color="primary" disabled={!can_send} onClick={() => void send()}>
          Send
        </Button>
      )}
    </div>
  );
});

export const BasePrompt: WebComponents['BasePrompt'] = observer(({ agent_manager: manager }) => {
  const { entries, loading_session, load_failed, generating } = manager;
  const items = useMemo(() => groupTurnActivity(groupChatEntries(entries)), [entries]);
  return (
    <div className="conversation">
      <div className="transcript" {...useEnd(items)}>
        {loading_session && !entries.length ? <div className="activity">Loading…</div> : null}
        {load_failed ? (
          <div>
            The conversation could not be loaded.{' '}
            <Button onClick={() => void manager.start_session()}>Try again</Button>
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
          <Button onClick={() => manager.open_background_coordinator()}>
            Open the agent that launched it
          </Button>
        </div>
      ) : (
        <Composer manager={manager} />
      )}
    </div>
  );
});

export const TouchedRecordsList: WebComponents['TouchedRecordsList'] = observer(
  ({ agent_manager: { sessions_store: store, session_uuid, generating } }) => {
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
