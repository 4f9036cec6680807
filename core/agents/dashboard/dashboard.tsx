/*
 * Lays out the session list beside one open column and keeps the choice between them. The column
 * shows a draft if there is one, else the selected session, else an invitation to start. List and
 * column share one AgentSessionsStore: the column's callbacks write changes, new sessions,
 * archiving and deletion to it, and the list renders from it. A selected session that the store's
 * list lacks is fetched on its own and kept in `extra`.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useRef, useState } from 'react';
import { SessionContext } from '../../session/contexts';
import { succeeded } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { plain_button } from '../../web-kit/buttons';
import { ask_agents, ask_session } from '../reading';
import { boundLabel, formatRelative } from '../session-texts';
import { AgentSessionsStore } from '../sessions-store';
import type { AgentDefinition, AgentSessionRecord } from '../types';
import { has_unsent_prompt } from '../unsent/store';
import type { ShownSession } from '../use-session-manager';
import { AgentPickerModal } from './agent-picker';
import { DashboardSessionColumn } from './session-column';
import { SessionStatusBadge } from './status-badge';
import { chosen_pill, cut, line, muted, note, pill } from './styles';

/**
 * The keys go to the store's filter as its `status`, so they aren't mere labels.
 */
const tabs = [
  { key: 'active', label: 'Active' },
  { key: 'archived', label: 'Archived' },
] as const;

/**
 * A draft has no uuid until its session is created, so `_draft_id` gives its column a key that
 * lasts from before that moment to after it.
 */
type DraftSession = ShownSession & { _draft_id: number };

/**
 * The session that the page's address asks to open. Removes it from the address, so that a reload doesn't open it
 * again.
 */
function take_open_parameter(): string | null {
  const address = new URL(window.location.href);
  const uuid = address.searchParams.get('open');
  // Null means that the parameter is absent, and the address stays untouched. An empty "?open=" is
  // still removed below, but opens nothing.
  if (uuid === null) return null;
  address.searchParams.delete('open');
  // Replaces the current history entry and keeps its state, so the Back button gets no extra step.
  window.history.replaceState(window.history.state, '', address);
  return uuid || null;
}

const chip = { ...muted, padding: '0 8px', borderRadius: 999, background: '#f3f4f6', fontSize: 12 };

interface RowProps {
  session: AgentSessionRecord;
  selected: boolean;
  /** A prompt of this session has failed and waits to be sent again. */
  is_unsent: boolean;
  onSelect(): unknown;
}

const SessionRow = ({ session, selected, is_unsent, onSelect }: RowProps) => (
  <button
    type="button"
    aria-current={selected || undefined}
    onClick={onSelect}
    style={{
      ...plain_button,
      display: 'block',
      width: '100%',
      padding: '10px 16px',
      borderBottom: line,
      background: selected ? 'var(--color-light-selected)' : undefined,
      textAlign: 'left',
    }}
  >
    <span style={{ display: 'flex', alignItems: 'center', gap: 8 }}>
      <b style={{ ...cut, flex: 1, fontWeight: 600 }}>{session.title || 'Untitled'}</b>
      {session.background_task ? (
        <span title="Background task (read-only; talk to the agent that launched it)" style={chip}>
          Background
        </span>
      ) : null}
      <SessionStatusBadge session={session} showLabel={false} />
    </span>
    <span style={{ ...muted, ...cut, display: 'block' }}>
      {session.agent_name || 'Agent'} · {boundLabel(session)}
    </span>
    <span style={{ ...muted, display: 'flex', gap: 8 }}>
      {formatRelative(session.last_activity_at)}
      {is_unsent ? <span style={{ color: '#b91c1c' }}>Not sent</span> : null}
      {session.target_role ? (
        <span title={`Building into: ${session.target_role.name}`} style={chip}>
          <svg width={11} height={11} viewBox="0 0 12 12" aria-hidden="true">
            <path d="M2 11V2h5v9M7 5h3v6M1 11h10M4 4.5h1M4 7h1" fill="none" stroke="currentColor" />
          </svg>{' '}
          {session.target_role.name}
        </span>
      ) : null}
    </span>
  </button>
);

const SessionList = observer(
  ({
    store,
    selected,
    onSelect,
  }: {
    store: AgentSessionsStore;
    selected: string | null;
    onSelect(uuid: string): unknown;
  }) => {
    // An error shows only in place of an empty list; sessions already there stay visible if a load
    // fails.
    const { sessions, loading, error } = store;
    if (loading) return <div style={note}>Loading…</div>;
    if (!sessions.length) return <div style={note}>{error ?? 'No sessions.'}</div>;
    return sessions.map(session => (
      <SessionRow
        key={session.uuid}
        session={session}
        selected={session.uuid === selected}
        is_unsent={has_unsent_prompt(store.connection, session.uuid)}
        onSelect={() => onSelect(session.uuid)}
      />
    ));
  },
);

/** The list of the user's conversations with agents, beside the open one. */
export const AgentSessionsDashboard = observer(() => {
  const connection = useContext(SessionContext);
  const token = connection?.token;
  // The initializer runs once, so the store outlives a change of connection; the effect below
  // hands it the new one.
  const [store] = useState(() => new AgentSessionsStore(connection, { chat_only: true }));
  const [tab, set_tab] = useState<(typeof tabs)[number]['key']>('active');
  const [selected, select] = useState<string | null>(null);
  const [draft, set_draft] = useState<DraftSession | null>(null);
  const [picking, set_picking] = useState(false);
  // Agents by id, so that a column can look up the agent of its session. The lookup gives
  // undefined until the agent is known.
  const [agents, set_agents] = useState<ReadonlyMap<number, AgentDefinition>>(new Map());
  // Sessions fetched one by one because the list of the present tab doesn't hold them, such as one
  // opened from the address.
  const [extra, set_extra] = useState<readonly AgentSessionRecord[]>([]);
  // A ref, since counting drafts needs no render of its own.
  const drafts = useRef(0);

  useEffect(() => {
    const asked_for = take_open_parameter();
    // The check keeps a second run of the effect, as in React's strict mode, from clearing the
    // selection: by then the parameter is gone.
    if (asked_for) select(asked_for);
  }, []);
  useEffect(() => {
    // Connection and filter come before the load, which would otherwise ask with the old ones.
    // Choosing another tab runs this again.
    store.attachConnection(connection);
    store.set_filter({ status: tab, scope: 'all' });
    if (token) in_background(store.load_sessions());
  }, [store, connection, token, tab]);
  useEffect(() => {
    if (!token) return;
    const abort = new AbortController();
    in_background(
      ask_agents(connection, abort).then(answer => {
        if (answer instanceof Failure || abort.signal.aborted) return;
        // Known agents come last and win over fetched ones with the same id, so an agent picked
        // while the request ran keeps its entry.
        set_agents(known => new Map([...answer.map(agent => [agent.id, agent] as const), ...known]));
      }),
    );
    return () => abort.abort();
  }, [connection, token]);

  // The store goes first: update_session is called on it alone, so a copy in `extra` may be older.
  const find = (uuid: string | null) =>
    store.sessions.find(session => session.uuid === uuid) ?? extra.find(session => session.uuid === uuid);
  const session = find(selected);
  // While the list loads, an unknown uuid isn't missing yet, as the list may still bring it.
  const is_missing = !!selected && !session && !store.loading;
  useEffect(() => {
    // Asks the store again, because is_missing dates from the render and the effect above, which
    // runs first, may have started a load since.
    if (!is_missing || !token || store.loading) return;
    const abort = new AbortController();
    in_background(
      ask_session(connection, selected, { abort }).then(answer => {
        // After a failure the session stays unknown and the column shows the invitation. Nothing
        // asks again until a dependency changes.
        const found = answer instanceof Failure ? null : answer.session;
        if (found && !abort.signal.aborted) set_extra(known => [...known, found]);
      }),
    );
    return () => abort.abort();
  }, [store, connection, token, selected, is_missing]);

  // Comes after the hooks, whose order must not depend on whether the account has AI enabled.
  if (!connection?.user_context || !connection.user_context.ai_enabled)
    return <div style={note}>AI is not enabled for your account.</div>;

  function onPickAgent(agent: AgentDefinition) {
    // Stores the picked agent at once, so the draft's column has it even if the dashboard's own
    // request for agents failed.
    set_agents(known => new Map(known).set(agent.id, agent));
    // Exists in this component alone until onSessionCreated brings a uuid. Picking the same agent
    // twice gives the keys "draft:1" and "draft:2", so the second draft starts with a fresh
    // column.
    set_draft({
      _draft_id: ++drafts.current,
      uuid: null,
      agent_id: agent.id,
      agent_name: agent.name,
      title: 'New conversation',
      bound_model: null,
      bound_record_id: null,
      runtime_status: 'idle',
      status: 'active',
    });
    // Without this, the row of the earlier session would stay marked beside the draft.
    select(null);
    set_picking(false);
  }
  function open(uuid: string) {
    // A draft whose session was created meanwhile has the uuid of its row. Clicking that row keeps
    // the draft, and with it the mounted column; another row drops it.
    if (draft?.uuid !== uuid) set_draft(null);
    select(uuid);
  }
  /** Archives or deletes the session of the open column. The column closes if that succeeds. */
  const end = (work: (uuid: string) => Promise<unknown>) => (uuid: string | null) => {
    // A draft that was never created has no uuid: there is nothing to request, and it just closes.
    if (uuid)
      in_background(
        work(uuid).then(answer => {
          if (!succeeded(answer)) return;
          // `extra` lies outside the store, so the session has to be taken out here too, or `find`
          // would still return it.
          set_extra(known => known.filter(other => other.uuid !== uuid));
          // The user may have opened another session while the request ran; that one stays open.
          select(current => (current === uuid ? null : current));
        }),
      );
    // Doesn't wait for the answer. If the draft already has a uuid, it is still selected, and the
    // ordinary column can take over until the work succeeds.
    set_draft(null);
  };
  const archive = end(uuid => store.archive_session(uuid));
  const remove = end(uuid => store.delete_session(uuid));
  const agent_of = ({ agent_id }: Pick<AgentSessionRecord, 'agent_id'>) => agents.get(agent_id!);

  function column() {
    if (draft)
      return (
        <DashboardSessionColumn
          key={`draft:${draft._draft_id}`}
          session={draft}
          agent={agent_of(draft)}
          onClose={() => set_draft(null)}
          onArchive={archive}
          onDelete={remove}
          onSessionChange={changed => store.update_session(changed)}
          onSessionCreated={(uuid, created) => {
            if (created) store.add_session(created);
            // Stays null if the draft was closed in the meantime. The uuid is written last, so it
            // holds even when `created` is absent.
            set_draft(before => before && { ...before, ...created, uuid });
            // Marks the new row in the list. The draft still takes precedence in the column and
            // its key is unchanged, so React keeps the column and its state.
            select(uuid);
          }}
        />
      );
    // Keyed by uuid, so switching sessions mounts a new column instead of carrying over the state
    // of the last. A session created from here joins the list without being opened.
    if (session)
      return (
        <DashboardSessionColumn
          key={session.uuid}
          session={session}
          agent={agent_of(session)}
          onClose={() => select(null)}
          onArchive={archive}
          onDelete={remove}
          onSessionChange={changed => store.update_session(changed)}
          onSessionCreated={(_uuid, created) => store.add_session(created)}
          onOpenSession={open}
        />
      );
    // Also appears while a selected session is still being fetched.
    return (
      <div style={{ ...note, textAlign: 'center' }}>
        <p>Pick a session on the left, or start a new one.</p>
        <button type="button" onClick={() => set_picking(true)} style={pill}>
          + New session
        </button>
      </div>
    );
  }

  // The picker stays mounted and hides itself through `open`; both "New session" buttons set the
  // same flag.
  return (
    <div style={{ display: 'flex', flexDirection: 'column', height: '100%' }}>
      <header
        style={{
          display: 'flex',
          flexWrap: 'wrap',
          alignItems: 'center',
          gap: 8,
          padding: '12px 16px',
          borderBottom: line,
        }}
      >
        <h1 style={{ margin: 0, marginRight: 8, fontSize: 18 }}>Agent sessions</h1>
        {tabs.map(({ key, label }) => (
          <button
            key={key}
            type="button"
            aria-pressed={key === tab}
            onClick={() => set_tab(key)}
            style={key === tab ? chosen_pill : pill}
          >
            {label}
          </button>
        ))}
        <button type="button" onClick={() => set_picking(true)} style={{ ...pill, marginLeft: 'auto' }}>
          New session
        </button>
      </header>
      {/* List and conversation lie side by side if there is room, else one below the other. */}
      <div style={{ display: 'flex', flexWrap: 'wrap', flex: 1, minHeight: 0 }}>
        <nav
          aria-label="Sessions"
          style={{ flex: '1 1 260px', minWidth: 0, maxHeight: '100%', overflowY: 'auto', borderRight: line }}
        >
          <h2 style={{ ...muted, margin: 0, padding: '12px 16px 4px' }}>All sessions</h2>
          <SessionList store={store} selected={selected} onSelect={open} />
        </nav>
        <div style={{ flex: '4 1 440px', minWidth: 0, height: '100%' }}>{column()}</div>
      </div>
      <AgentPickerModal open={picking} onClose={() => set_picking(false)} onPick={onPickAgent} />
    </div>
  );
});
