/*
 * Draws one item of a chat and sends the user's reaction to the manager. `Item` puts a boundary
 * around `DrawnItem`, which turns summaries of activity into a line of text and leaves the rest to
 * `Message`, which chooses by `content_type`. Questions, approvals and most buttons end in
 * `answer`. Whether an entry still takes an answer is read from its `status`, so the controls go
 * away when the manager changes the entry, not when a button is pressed. Local state holds only
 * texts that haven't been sent.
 */
import { useMemo, useState } from 'react';
import { time_of } from '../core/agents/clock';
import { buildWizardPayloadList, resolveHitlQuestionSteps } from '../core/agents/question-steps';
import { start_of_day, time_text } from '../core/agents/when';
import { Boundary } from '../core/providers/boundary';
import { in_background } from '../core/session/requests/background';
import type { ChatController, ChatDisplayItem, ChatEntryClick, ConversationEntry } from '../core/web';
import { Button } from './kit';
import { Markup, Words } from './markup';

interface EntryProps {
  entry: ConversationEntry;
  manager: ChatController;
}

/** Sends the user's choice. If the request fails, the manager offers the choice again. */
function answer({ entry, manager }: EntryProps, choice: Partial<ChatEntryClick>) {
  // The choice is spread last, so it wins over a field of the entry with the same name. Nothing
  // waits for the result, so a failure must be caught here.
  manager
    .on_entry_click({ ...entry, ...choice })
    .catch(error => console.warn('The answer was not taken', error?.message));
}

/**
 * A missing or empty status counts as open, like "pending"; any other value closes the entry.
 */
const is_open = ({ status }: ConversationEntry) => !status || status === 'pending';

/**
 * With a single step, pressing an option answers at once. With several, it only fills in the text
 * of its step, and `submit` sends all of them together.
 */
function Question(props: EntryProps) {
  const { entry } = props;
  const { content, questions, options, allow_text } = entry;
  // Each typed character redraws the question, but the steps are worked out again only when the
  // entry's own question changes.
  const steps = useMemo(
    () => resolveHitlQuestionSteps(content, questions, options, allow_text),
    [content, questions, options, allow_text],
  );
  const [texts, set_texts] = useState<readonly string[]>([]);
  // Builds an entry for every step, also for those without a text yet: with three steps, `type(1,
  // 'red')` turns `[]` into `['', 'red', '']`. `submit` relies on this, as it matches answers to
  // steps by place. Options store the same label or id that the highlight compares with.
  const type = (place: number, text: string) =>
    set_texts(steps.map((_, at) => (at === place ? text : (texts[at] ?? ''))));
  const open = is_open(entry);
  const single = steps.length === 1;
  // Blanks alone don't count as an answer. A chosen option does, because it is stored as text.
  const is_ready = steps.every((_, place) => texts[place]?.trim());

  function submit() {
    // The button is enabled only when `is_ready`, so `texts[0]` is filled here, and with several
    // steps no answer is blank.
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

/**
 * Names two closed states. The lookup falls back to "Rejected", so a new status that means
 * something else needs an entry here.
 */
const outcomes = new Map<unknown, string>([
  ['done', 'Approved'],
  ['revised', 'Changes requested'],
]);

/**
 * An approval with a `plan_id` concerns a plan: the second button then asks for changes and sends
 * the typed text as `feedback`. Without a plan it rejects, with the text as `reason`. "Approve"
 * sends no text. "Open plan" stays after the decision, since it doesn't depend on `is_open`.
 */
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

function TimeOf({ entry, manager }: EntryProps) {
  const time = time_of(entry.timestamp);
  // An entry without a readable timestamp is drawn without a time.
  if (Number.isNaN(time)) return null;
  return <time className="activity"> {time_text(manager.connection.locale, time, start_of_day())}</time>;
}

function Message(props: EntryProps) {
  const { entry, manager } = props;
  const { role, content, delivery } = entry;
  // The listed kinds draw themselves and return. Others, Markdown included, go on to the code
  // below as plain messages.
  switch (entry.content_type) {
    case 'hitl_question':
      return <Question {...props} />;
    case 'hitl_approval':
      return <Approval {...props} />;
    // The choice is empty, as the entry itself tells the manager what was pressed.
    case 'attachment':
      return (
        <div className={role === 'user' ? 'own' : undefined}>
          <Button onClick={() => answer(props, {})}>{entry.attachment_name || 'File'}</Button>
        </div>
      );
    // Without a `url` there is nothing to open, so only the summary is shown.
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
    // Once closed, the entry loses its button and shows `success_message`, or its first text if
    // there is none.
    case 'user_action':
      return (
        <div className="asks">
          {is_open(entry) ? content : entry.success_message || content}
          {is_open(entry) ? <Button onClick={() => answer(props, {})}>Ok</Button> : null}
        </div>
      );
  }
  // Comes after the switch because an attachment or a link may be drawn without any `content`.
  if (!content) return null;
  // Only messages of others can be Markdown; the user's own text is shown literally, whatever its
  // `content_type`.
  if (role !== 'user')
    return (
      <div>
        {entry.kind === 'human' ? <b>{entry.author_name}</b> : null}
        <TimeOf {...props} />
        {entry.content_type === 'md' ? <Markup text={content} /> : <Words text={content} />}
      </div>
    );
  return (
    <div className="own">
      <TimeOf {...props} />
      <Words text={content} />
      {delivery === 'waiting' ? <span className="activity">Waiting for the connection…</span> : null}
      {delivery === 'failed' ? (
        <>
          <span className="activity">Not sent. </span>
          <Button onClick={() => in_background(manager.resend_entry(entry))}>Try again</Button>
        </>
      ) : null}
    </div>
  );
}

function DrawnItem({ item, manager }: { item: ChatDisplayItem; manager: ChatController }) {
  // Returns null for an empty text, so no blank line is left in the transcript.
  const activity = (text?: string | null) => (text ? <div className="activity">{text}</div> : null);
  switch (item.type) {
    case 'turn_activity':
      // A running tool hides the counts. Otherwise 3 tools with 1 error give "3 steps, 1 failed",
      // and a single tool without errors gives "1 step".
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
    // A type that isn't listed above lands here and is drawn from its `content`, or not at all if
    // that is empty.
    default:
      return <Message entry={item} manager={manager} />;
  }
}

/** An entry whose component throws shows its plain text, and the others stay. */
export const Item = ({ item, manager }: { item: ChatDisplayItem; manager: ChatController }) => (
  <Boundary
    subject={item}
    instead={() => <Words text={String((item as ConversationEntry).content ?? '…')} />}
  >
    <DrawnItem item={item} manager={manager} />
  </Boundary>
);
