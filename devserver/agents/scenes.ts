/*
 * Turns a prompt into a scripted run of an agent. `play_scene` picks a scene by the words of the
 * prompt and hands it a `Stage`. The scene lays out its steps ahead: the stage gives each a due
 * time and puts it on the list in `Agents`, whose `advance` later runs it. So code directly in a
 * scene runs when the prompt starts, while code inside `then` waits for its turn. A scene that
 * asks leaves a callback in `session.next`, which takes the next prompt as the answer and goes on
 * with a fresh stage.
 */
import { randomUUID } from 'node:crypto';
import type { Values } from '../http.ts';
import { views } from '../views/index.ts';
import type { Agents, Session } from './agents.ts';
import { propose_plan } from './entries.ts';

/** Plans the steps of one run. Each follows the one before after `agents.pace` milliseconds. */
class Stage {
  /**
   * Due time of the step planned last on this stage. The next one counts from it, not from the
   * clock.
   */
  private due: number;
  /**
   * Ties a thought to the tool calls after it: they carry the same `turn_step_id` until the next
   * thought.
   */
  private step = randomUUID();

  constructor(
    readonly agents: Agents,
    readonly session: Session,
    readonly inputs: Values,
  ) {
    // Inside a running step, `free_at` counts from that step's due time. If a step due at 10,000
    // runs as late as 60,000, the next one is still due at 10,900, so a single `advance` can catch
    // up.
    this.due = agents.free_at(session);
  }

  then(act: () => void, paces = 1) {
    // With 0 paces the step shares its due time with the one before. It still runs after it,
    // because `advance` takes the step planned first when two are due together.
    this.due += this.agents.pace * paces;
    this.agents.plan(this.session, this.due, act);
  }
  row(entry: Values, paces?: number): string {
    const id = (entry.id as string) ?? randomUUID();
    this.then(() => this.agents.post(this.session, { id, ...entry }), paces);
    return id;
  }
  think(thought: string, more: Values = {}) {
    this.step = randomUUID();
    this.row({ type: 'feedback', status: 'completed', thought, turn_step_id: this.step, ...more });
  }
  tool(tool: string, args: Values, result: unknown, more: Values = {}, act?: () => void) {
    const id = randomUUID();
    const call = { type: 'feedback', id, tool_usage_id: id, turn_step_id: this.step, tool, args };
    // Both posts share `tool_usage_id`, so the conversation keeps one row for the call while the
    // events hold two. A `cancel` in between finds the row "ongoing" and turns it into an error.
    this.row({ ...call, status: 'ongoing' });
    this.then(() => {
      act?.();
      this.agents.post(this.session, { ...call, status: 'completed', result, ...more });
    });
  }
  /** Sends a message that grows paragraph by paragraph. */
  say(text: string, more: Values = {}) {
    // One id for all parts makes each post replace the content of the same row. Three paragraphs
    // give three posts with one, two and three of them; the first two are "working", the last is
    // "done".
    const id = randomUUID();
    const parts = text.split('\n\n');
    for (const [index] of parts.entries()) {
      const done = index === parts.length - 1;
      this.row({
        id,
        role: 'assistant',
        content: parts.slice(0, index + 1).join('\n\n'),
        content_type: 'md',
        status_state: done ? 'done' : 'working',
        ...more,
      });
    }
  }
  end(status = 'idle') {
    this.then(() => this.agents.status(this.session, status), 0);
  }
  /** Asks the user and waits: the next prompt is the answer. */
  ask(entry: Values, next: (answer: string, stage: Stage) => void) {
    const asked = { id: randomUUID(), role: 'assistant', status: 'pending', ...entry };
    this.row(asked);
    // A prompt sent before the question appears waits until this step has run, so it is then taken
    // as the answer.
    this.then(() => {
      this.session.next = answer => {
        // The tests look at the start of the answer and mind capitals. For an approval, "approved"
        // gives "done", "rejected: too dear" gives "rejected", and "add a step" gives "revised".
        // Other questions fall back to "done".
        const refused = /^rejected/.test(answer);
        const status = refused ? 'rejected' : /^(approved|Exit)/.test(answer) ? 'done' : undefined;
        const revised = entry.content_type === 'hitl_approval' ? 'revised' : 'done';
        this.agents.post(this.session, { ...asked, status: status ?? revised });
        // The old stage's due time lies before the wait, so steps planned on it would be overdue
        // and run all at once.
        next(answer, new Stage(this.agents, this.session, this.inputs));
      };
      this.agents.status(this.session, 'waiting_for_human');
    }, 0);
  }
}

const view_id = (key: string) => [...views.values()].find(view => view.key === key)!.id;

function link_to_record(stage: Stage, id: number) {
  const { db } = stage.agents.world;
  stage.row({
    role: 'assistant',
    content_type: 'view_link',
    kind: 'form',
    target_view_id: view_id('sale.form'),
    record_id: id,
    summary: db.rec_name('sale', db.get('sale', id)),
    url: `/Sale?id==;${id}`,
  });
}

function answer_plainly(stage: Stage) {
  const { db, today } = stage.agents.world;
  const open = db.all('sale').filter(sale => ['draft', 'confirmed'].includes(sale.state));
  stage.think('I look for open sales first.');
  stage.tool('search_records', { model: 'sale', domain: [['state', '!=', 'done']] }, { found: open.length });
  stage.tool('read_records', { model: 'sale', ids: [1, 2, 3] }, { read: 3 });
  // The table rows are joined by single line breaks, so the text has three paragraphs and takes
  // three posts. With one step for the thought and four for the tools, the run lasts 8 paces, or
  // 7,200 ms at a pace of 900.
  stage.say(
    `There are **${open.length} open sales** on ${today}.\n\n| Sale | State |\n|---|---|\n${open
      .slice(0, 3)
      .map(sale => `| ${sale.number} | ${sale.state} |`)
      .join('\n')}\n\nShall I go through them one by one?`,
  );
  stage.end();
}

/** Writes a note on the record that the session belongs to, or on the first sale. */
function write(stage: Stage) {
  const { session, inputs, agents } = stage;
  const { db } = agents.world;
  const model = String(session.record.bound_model ?? inputs.model ?? 'sale');
  const id = Number(session.record.bound_record_id ?? inputs.active_record ?? 1);
  const row = db.get(model, id);
  const field = ['comment', 'description', 'notes'].find(name => db.model(model)?.fields[name]) ?? 'comment';
  stage.think('The note belongs on the record.');
  stage.tool(
    'write_record',
    { model, id, values: { [field]: '...' } },
    { written: 1 },
    { writes: true },
    () => {
      // Runs when the tool completes, so a run cancelled before that leaves the row as it was and
      // adds nothing to `touched`.
      if (row) row[field] = 'Noted by the agent.';
      session.touched.push({ model, id, action: 'write', tool: 'write_record' });
    },
  );
  stage.say(`I have written a note on **${db.rec_name(model, row)}**.`);
  if (model === 'sale') link_to_record(stage, id);
  stage.end();
}

function ask(stage: Stage) {
  stage.think('There are two warehouses.');
  stage.ask(
    {
      content_type: 'hitl_question',
      content: 'Which warehouse do you mean?',
      options: [
        { id: 'harbour', label: 'Harbour' },
        { id: 'south', label: 'Southfield' },
      ],
      allow_text: true,
    },
    (answer, after) => {
      after.tool('count_stock', { warehouse: answer }, { products: 40 });
      after.say(`**${answer}** has 40 products in stock.`);
      after.end();
    },
  );
}

/** Asks in a plain message: no card with choices appears, but the agent waits for an answer. */
function ask_plainly(stage: Stage) {
  stage.ask({ content_type: 'md', content: 'For which day?' }, (answer, after) => {
    after.say(`**${answer}** it is.`);
    after.end();
  });
}

/** Sends a single question inside `questions`, where the options belong to the question, not the entry. */
function ask_to_choose(stage: Stage) {
  const options = [
    { id: 1, label: 'By truck' },
    { id: 2, label: 'By ship' },
  ];
  const questions = [{ key: 'way', question: 'How shall it travel?', options, allow_text: false }];
  stage.ask({ content_type: 'hitl_question', content: 'One thing:', questions }, (answer, after) => {
    after.say(`It travels ${answer.toLowerCase()}.`);
    after.end();
  });
}

function ask_in_steps(stage: Stage) {
  // Option ids start at 1 again in each question, so an id means something only together with its
  // question. An empty list of labels leaves free text as the answer.
  const step = (id: string, question: string, labels: string[], allow_text = true) => ({
    id,
    question,
    options: labels.map((label, index) => ({ id: index + 1, label })),
    allow_text,
  });
  stage.ask(
    {
      content_type: 'hitl_question',
      content: 'Three things before I begin:',
      questions: [
        step('period', 'Which period?', ['This month', 'This year'], false),
        step('customer', 'Which customers?', ['All', 'Those in arrears']),
        step('remark', 'Anything else?', []),
      ],
    },
    (answer, after) => {
      after.say(`Thank you. I go by this:\n\n${answer}`);
      after.end();
    },
  );
}

function plan(stage: Stage) {
  const { agents, session } = stage;
  stage.think('This needs a plan first.');
  stage.then(() => {
    // The plan is stored when the step runs, so a run cancelled before it leaves none. The number
    // counts the plans of this session: a plan revised twice yields numbers 1, 2 and 3.
    const proposal = propose_plan(agents.world, session.record.plans.length + 1);
    const { plan_id, plan_view_key, plan_summary } = proposal;
    const { number, title: name } = plan_summary;
    session.record.plans = [
      ...session.record.plans,
      { plan_id, plan_view_key, number, name, status: 'proposed' },
    ];
    // The status lives in two places, the stored plan and its copy in the session's record. Both
    // must change together, or clients see two states.
    const settle = (status: string) => {
      Object.assign(agents.world.db.get('agent.plan', plan_id)!, { status });
      session.record.plans = session.record.plans.map((each: Values) =>
        each.plan_id === plan_id ? { ...each, status } : each,
      );
    };
    new Stage(agents, session, stage.inputs).ask(proposal, (answer, after) => {
      if (/^rejected/.test(answer)) {
        settle('cancelled');
        after.say('All right, I leave it.');
        return after.end();
      }
      // An answer that neither rejects nor approves asks for a change, so the scene starts again
      // with a new plan. The `return` keeps the steps of an approval from being planned as well.
      if (!/^(approved|Exit)/.test(answer)) {
        after.say('I change the plan.');
        return plan(after);
      }
      settle('approved');
      after.tool('search_records', { model: 'sale' }, { found: 4 });
      after.tool('book_truck', { day: agents.world.today }, { booked: true });
      after.then(() => settle('completed'), 0);
      after.say('Done: the truck is booked and the customers know.');
      after.end();
    });
  });
}

function delegate(stage: Stage) {
  const { agents, session, inputs } = stage;
  // Created at layout because the rows below need its uuid. `delegated` keeps it out of `list`,
  // but `find` still opens it.
  const child = agents.create(session.user, { agent_id: 2, title: 'Look up prices' }, { delegated: true });
  const child_session_uuid = child.record.uuid;
  stage.think('A colleague knows prices better.');
  stage.row({
    type: 'feedback',
    status: 'delegating',
    thought: 'Look up prices',
    delegation_target: 'Documenter',
    child_session_uuid,
  });
  stage.then(() => {
    agents.status(child, 'running');
    // The child has its own timeline, which starts at this step. Counted in paces from the start
    // of the parent's run, it begins at 2 and ends at 6. The rows below come at 4 and 8, so the
    // parent reports the end after the child is done.
    const inner = new Stage(agents, child, inputs);
    inner.think('I read the price list.');
    inner.tool('read_records', { model: 'product' }, { read: 12 });
    inner.say('Twelve prices found.');
    inner.end();
  }, 0);
  const delegated = { type: 'feedback', delegated: true, child_session_uuid };
  stage.row({ ...delegated, thought: 'I read the price list.' }, 2);
  stage.row(
    { ...delegated, status: 'delegation_done', delegated: false, thought: 'Twelve prices found.' },
    4,
  );
  stage.say('My colleague found **twelve prices**; none has changed.');
  stage.end();
}

function start_task(stage: Stage, fails: boolean) {
  const { agents, session, inputs } = stage;
  stage.think('This takes a while, so I do it in the background.');
  stage.then(() => {
    const background_task = { status: 'queued', mode: 'await', origin_session_uuid: session.record.uuid };
    const name = 'Check all stock movements';
    const child = agents.create(session.user, { agent_id: 1, title: name }, { background_task });
    const task: Values = {
      uuid: randomUUID(),
      name,
      status: 'queued',
      mode: 'await',
      cancel_reason: null,
      agent: { name: 'Operations' },
      can_write: false,
      error_message: null,
      child_session_uuid: child.record.uuid,
    };
    session.tasks.push(task);
    agents.change_task(session, task, {});
    const inner = new Stage(agents, child, inputs);
    // The child's steps outlast the parent's run, which ends one pace after the task is created.
    // The task stays queued for 2 paces, and its last step comes at 13, or at 12 if it fails and
    // says nothing.
    inner.then(() => {
      agents.change_task(session, task, { status: 'running' });
      agents.status(child, 'running');
    }, 2);
    inner.think('I go through them shelf by shelf.');
    for (const shelf of ['A', 'B', 'C', 'D']) inner.tool('check_shelf', { shelf }, { wrong: 0 });
    if (!fails) inner.say('All 5,000 movements are right.');
    // `cancel_task` drops the child's planned steps, this one included, so a cancelled task isn't
    // marked as done later.
    inner.then(() => {
      const error_message = fails ? 'Shelf E could not be read' : null;
      agents.status(child, fails ? 'error' : 'idle');
      agents.change_task(session, task, { status: fails ? 'failed' : 'done', error_message });
      agents.post(session, {
        type: 'feedback',
        id: randomUUID(),
        status: 'background_notice',
        thought: fails ? 'A background task has failed' : 'A background task has finished',
      });
    });
  });
  stage.say('I have started it. You can go on meanwhile.');
  stage.end();
}

function offer_actions(stage: Stage) {
  stage.say('I can do these for you:');
  stage.row({
    role: 'assistant',
    content_type: 'user_action',
    action_type: 'server_action',
    content: 'Create a task to call the customer',
    icon: 'add',
  });
  stage.row({
    role: 'assistant',
    content_type: 'view_link',
    kind: 'list',
    target_view_id: view_id('sale.list'),
    record_id: null,
    domain: [['priority', '=', 'urgent']],
    summary: 'Urgent sales',
    url: '/Sales',
  });
  link_to_record(stage, 1);
  stage.end();
}

function filter(stage: Stage) {
  stage.row({
    role: 'assistant',
    content_type: 'user_action',
    action_type: 'client_action',
    method_name: 'apply_smart_filter',
    args: { domain: "[['priority','=','urgent']]", name: 'Urgent' },
    automatic: true,
    content: 'Show urgent records only',
  });
  stage.say('I have filtered the list.');
  stage.end();
}

function work_long(stage: Stage) {
  // Each round takes five steps, so the run lasts 51 paces with the closing message, about 46
  // seconds at a pace of 900.
  for (let round = 1; round <= 10; round++) {
    stage.think(`Round ${round} of 10`);
    stage.tool('read_records', { page: round }, { read: 50 });
    stage.tool('compare', { page: round }, { different: 0 });
  }
  stage.say('Nothing has changed.');
  stage.end();
}

function fail(stage: Stage) {
  stage.think('I try it.');
  stage.tool('read_records', { model: 'archive' }, 'The archive is closed', { status: 'error' });
  stage.row({ type: 'feedback', status: 'retrying', thought: 'Trying again' });
  stage.tool('read_records', { model: 'archive' }, 'The archive is closed', { status: 'error' });
  stage.say('I could not do it: the archive is closed.');
  stage.end('error');
}

/** Leaves the session "running" with a last activity ten minutes ago, so that clients take it for stuck. */
function hang(stage: Stage) {
  stage.think('Hm.');
  stage.then(() => {
    // Set directly and one pace after the thought, because `post` writes the present time. Without
    // `end`, the status stays "running".
    stage.session.record.last_activity_at = new Date(Date.now() - 600_000).toISOString();
  });
}

/** Scenes by words of the prompt. The first match wins. */
const scenes: [RegExp, (stage: Stage) => void][] = [
  [/\bplainly\b/i, ask_plainly],
  [/\bchoose\b/i, ask_to_choose],
  [/\b(steps|details)\b/i, ask_in_steps],
  [/\b(ask|which)\b/i, ask],
  [/\bplan\b/i, plan],
  [/\b(write|note)\b/i, write],
  [/\b(delegate|colleague)\b/i, delegate],
  [/\bbackground\b.*\bfail/i, stage => start_task(stage, true)],
  [/\bbackground\b/i, stage => start_task(stage, false)],
  [/\b(offer|action|link)/i, offer_actions],
  [/\bfilter\b/i, filter],
  [/\blong\b/i, work_long],
  [/\bfail\b/i, fail],
  [/\bhang\b/i, hang],
];

/** Plays the scene for a prompt. With "now" in the prompt, the response itself holds the result. */
export function play_scene(agents: Agents, session: Session, prompt: string, inputs: Values): Values {
  if (/\bnow\b/i.test(prompt)) {
    const entry = { id: randomUUID(), role: 'assistant', content: 'Done.', content_type: 'md' };
    // `post` moves the inner entries into the conversation but stamps just the event, so the entry
    // needs a time stamp of its own.
    agents.post(session, { type: 'turn_result', entries: [{ ...entry, timestamp: agents.world.stamp() }] });
    agents.status(session, 'idle');
    // Reaches the client if the run starts at once. For a prompt that waited, `advance` drops this
    // value and the posted entry remains.
    return { status: 'done', result: [{ field_value: 'Proposed by the agent' }] };
  }
  const planned = session.record.plan_mode && !inputs.exit_plan_and_build && plan;
  // Words beat plan mode, which in turn beats the plain answer. "Plan the steps" plays
  // `ask_in_steps`, because that pattern stands before the one for "plan".
  const scene = scenes.find(([words]) => words.test(prompt))?.[1] ?? (planned || answer_plainly);
  scene(new Stage(agents, session, inputs));
  return { status: 'queued' };
}
