/*
 * Renders one agent session as a column: a header with title, status and tools, the records
 * touched, and the prompt, with the plan beside it when there is one. The session manager is made
 * from the props and drives the rest: its current session id feeds the heartbeat and the archive
 * and delete callbacks, and its plan panel decides whether the splitter shows a second pane.
 * Archive and delete ask the user first and then leave the work to the parent.
 */
import { observer } from 'mobx-react-lite';
import { type ReactNode, useContext, useEffect, useRef, useState } from 'react';
import { AppContext, SessionContext } from '../../session/contexts';
import { plain_button } from '../../web-kit/buttons';
import { web_components } from '../../web-kit/web-components';
import { archive_question, boundLabel, deleteConfirmMessage } from '../session-texts';
import { type SessionColumnOptions, useSessionManager } from '../use-session-manager';
import { useSessionHeartbeat } from './heartbeat';
import { PlanSidePanel } from './plan-side-panel';
import { SessionStatusBadge } from './status-badge';
import { cut, line, muted } from './styles';

/**
 * `onClose` gets the id of the session that the parent passed in, so that the parent can find its
 * column. `onArchive` and `onDelete` get the id that the manager holds now, which may be another
 * one or null.
 */
interface DashboardSessionColumnProps extends SessionColumnOptions {
  onClose?(uuid: string | null): unknown;
  onArchive?(uuid: string | null): unknown;
  onDelete?(uuid: string | null): unknown;
}

function Tool({ label, path, onClick }: { label: string; path: string; onClick(): unknown }) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      onClick={onClick}
      style={{ ...plain_button, display: 'inline-flex', padding: 8, color: '#6b7280' }}
    >
      <svg width={20} height={20} viewBox="0 0 24 24" aria-hidden="true">
        <path d={path} fill="none" stroke="currentColor" strokeWidth={1.6} strokeLinecap="round" />
      </svg>
    </button>
  );
}
const archive_path = 'M4 5h16v4H4zM5.5 9v10h13V9M10 13h4';
const delete_path = 'M5 7h14M9 7V4h6v3M7 7l1 13h8l1-13M10.5 11v5M13.5 11v5';
const cross_path = 'M6 6l12 12M18 6L6 18';

/** Two panes with a splitter to drag. `share` is the width of the right one in percent. */
function Split({ children, side }: { children: ReactNode; side: ReactNode }) {
  const body = useRef<HTMLDivElement>(null);
  const [share, set_share] = useState(45);
  // A ref, because the handlers of different renders must reach the same drag, and a change to it
  // needs no new render.
  const drag = useRef<AbortController>(undefined);
  // Aborting the controller removes both window listeners at once. Calling this without a drag
  // under way does no harm, since it then only resets the text selection.
  const end_drag = () => {
    drag.current?.abort();
    drag.current = undefined;
    document.body.style.userSelect = '';
  };
  // The effect does nothing but return `end_drag` as its cleanup, so a column that closes during a
  // drag leaves no listeners behind and text can be selected again.
  useEffect(() => end_drag, []);

  function begin_drag() {
    // Ends an earlier drag whose mouseup never reached the window, or its listeners would keep
    // running beside the new ones.
    end_drag();
    const { signal } = (drag.current = new AbortController());
    document.body.style.userSelect = 'none';
    const move = ({ clientX }: MouseEvent) => {
      const { right = 0, width = 0 } = body.current?.getBoundingClientRect() ?? {};
      // The share is measured from the right edge. With the edge at 1000, a width of 800 and the
      // pointer at 600, it is 400 / 800 = 50 percent; at 900 it would be 12.5 and is raised to 20.
      // A width of 0 is skipped, as it would divide by zero.
      if (width) set_share(Math.min(75, Math.max(20, ((right - clientX) / width) * 100)));
    };
    // Listens on the window, because the pointer soon leaves the splitter, which is only 6 pixels
    // wide.
    window.addEventListener('mousemove', move, { signal });
    window.addEventListener('mouseup', end_drag, { signal });
  }
  return (
    <div ref={body} style={{ display: 'flex', flex: 1, minHeight: 0 }}>
      <div style={{ flex: 1, minWidth: 0 }}>{children}</div>
      {side ? (
        <>
          <button
            type="button"
            title="Drag to resize"
            tabIndex={-1}
            onMouseDown={begin_drag}
            style={{ ...plain_button, width: 6, padding: 0, cursor: 'col-resize', background: '#e5e7eb' }}
          />
          <div style={{ width: `${share}%`, minWidth: 0 }}>{side}</div>
        </>
      ) : null}
    </div>
  );
}

/** In a narrow window, the column lies below the list of sessions, so it scrolls into view when it opens. */
const into_view = (column: HTMLElement | null) => column?.scrollIntoView();

/** One conversation with an agent, what the agent changed in it, and its plan. */
export const DashboardSessionColumn = observer((props: DashboardSessionColumnProps) => {
  const { session, agent, onClose, onArchive, onDelete } = props;
  const connection = useContext(SessionContext);
  const app = useContext(AppContext);
  const manager = useSessionManager(props);
  // Differs from the chosen session if that one had been deleted: null, or the session that replaced it.
  const { wanted_session: uuid } = manager;
  // A new conversation has no id yet, and the hook then does nothing until there is one.
  useSessionHeartbeat(connection, uuid);
  // What the manager has loaded takes precedence over the `session` prop. The prop's title is used
  // only while there is an id, so a deleted session does not lend its title to the new
  // conversation.
  const { session_metadata: known, plan_panel } = manager;
  const { BasePrompt, TouchedRecordsList } = web_components;
  return (
    <section
      ref={into_view}
      aria-label="Session"
      style={{ display: 'flex', flexDirection: 'column', height: '100%', minWidth: 0, background: 'white' }}
    >
      <header
        style={{ display: 'flex', alignItems: 'center', padding: '8px 8px 8px 16px', borderBottom: line }}
      >
        <div style={{ flex: 1, minWidth: 0 }}>
          <div style={{ display: 'flex', alignItems: 'center', gap: 8 }}>
            <b style={cut}>{known?.title || (uuid && session.title) || 'New conversation'}</b>
            <SessionStatusBadge session={known ?? session} />
          </div>
          <div style={{ ...muted, ...cut }}>
            {known?.agent_name || session.agent_name || agent?.name || 'Agent'} · {boundLabel(session)}
          </div>
        </div>
        <Tool
          label="Archive"
          path={archive_path}
          onClick={() => window.confirm(archive_question) && onArchive?.(uuid)}
        />
        <Tool
          label="Delete"
          path={delete_path}
          onClick={() => window.confirm(deleteConfirmMessage(manager)) && onDelete?.(uuid)}
        />
        <Tool label="Close column" path={cross_path} onClick={() => onClose?.(session.uuid)} />
      </header>
      <TouchedRecordsList agent_manager={manager} />
      <Split
        side={
          plan_panel && (
            <PlanSidePanel
              connection={connection}
              appGroup={app}
              planId={plan_panel.plan_id}
              viewKey={plan_panel.view_key}
              onClose={() => manager.close_plan_panel()}
            />
          )
        }
      >
        <BasePrompt agent_manager={manager} />
      </Split>
    </section>
  );
});
