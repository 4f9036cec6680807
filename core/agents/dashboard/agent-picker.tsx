/*
 * Shows a dialog in which the user picks one of the agents the server offers. useAgents requests
 * the list whenever the dialog opens and hands back a list, an error or neither, which the dialog
 * renders as rows, a message or a loading note. The dialog keeps no open state of its own: closing
 * and picking are reported through callbacks, and the parent decides what follows.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useState } from 'react';
import { SessionContext } from '../../session/contexts';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { plain_button } from '../../web-kit/buttons';
import { useEscapeKey } from '../../web-kit/escape-key';
import { ask_agents } from '../reading';
import type { AgentDefinition } from '../types';
import { line, muted, note } from './styles';

interface Props {
  open: boolean;
  onClose(): unknown;
  /**
   * Gets the whole definition, not just the id. The dialog stays open until the parent sets `open`
   * to false.
   */
  onPick(agent: AgentDefinition): unknown;
}

/**
 * Neither field is set while a request runs. An empty `agents` is a finished answer and gets its
 * own message.
 */
type State = { agents?: readonly AgentDefinition[]; error?: string };

function useAgents(open: boolean): State {
  const connection = useContext(SessionContext);
  // Needs a connection to exist. The dashboard returns before it renders this dialog while there
  // is no user context.
  const { token } = connection;
  const [state, set_state] = useState<State>({});
  useEffect(() => {
    if (!open || !token) return;
    const request = new AbortController();
    // Drops answers that arrive after the cleanup. Otherwise a slow request from an earlier
    // opening could overwrite the state of the present one.
    const take = (next: State) => !request.signal.aborted && set_state(next);
    // Clears the list or error of the previous opening, so that the loading note shows until the
    // new answer is there.
    set_state({});
    in_background(
      ask_agents(connection, request).then(answer =>
        take(answer instanceof Failure ? { error: 'Failed to load agents' } : { agents: answer }),
      ),
    );
    // Runs when the dialog closes or unmounts, and when the token or connection changes.
    return () => request.abort();
  }, [open, token, connection]);
  return state;
}

export const AgentPickerModal = observer(({ open, onClose, onPick }: Props) => {
  useEscapeKey(open, onClose);
  const { agents, error } = useAgents(open);
  // Has to stay below the hooks: React needs them called in the same order on each render, open or
  // closed.
  if (!open) return null;
  // The backdrop is a button that closes on click but is hidden from the tab order and screen
  // readers; the keyboard has Escape and the × button. The panel is positioned and comes later in
  // the markup, so it paints above the backdrop.
  return (
    <div
      style={{
        position: 'fixed',
        inset: 0,
        zIndex: 40,
        display: 'grid',
        placeItems: 'center',
        padding: 16,
      }}
    >
      <button
        type="button"
        tabIndex={-1}
        aria-hidden
        onClick={onClose}
        style={{
          ...plain_button,
          position: 'absolute',
          inset: 0,
          background: 'var(--color-modal-background, rgba(0,0,0,.45))',
          cursor: 'default',
        }}
      />
      <div
        role="dialog"
        aria-modal
        aria-label="Pick an agent"
        style={{
          position: 'relative',
          display: 'flex',
          flexDirection: 'column',
          boxSizing: 'border-box',
          width: '100%',
          maxWidth: 460,
          maxHeight: '80vh',
          borderRadius: 12,
          background: 'white',
          boxShadow: '0 10px 30px rgba(0,0,0,.25)',
        }}
      >
        <div style={{ display: 'flex', alignItems: 'center', padding: '12px 16px', borderBottom: line }}>
          <b style={{ flex: 1 }}>Pick an agent</b>
          <button
            type="button"
            aria-label="Close"
            onClick={onClose}
            style={{ ...plain_button, fontSize: 20 }}
          >
            ×
          </button>
        </div>
        <div style={{ overflowY: 'auto' }}>
          {error ? <div style={{ ...note, color: '#b91c1c' }}>{error}</div> : null}
          {agents || error ? null : <div style={note}>Loading…</div>}
          {agents?.length === 0 ? <div style={note}>No agents available.</div> : null}
          {agents?.map(agent => (
            <button
              key={agent.id}
              type="button"
              onClick={() => onPick(agent)}
              style={{
                ...plain_button,
                display: 'block',
                width: '100%',
                padding: '12px 16px',
                borderBottom: line,
                textAlign: 'left',
              }}
            >
              <b style={{ fontWeight: 600 }}>{agent.name}</b>
              {agent.presentation_message ? (
                <span
                  style={{
                    ...muted,
                    display: '-webkit-box',
                    WebkitBoxOrient: 'vertical',
                    WebkitLineClamp: 2,
                    overflow: 'hidden',
                  }}
                >
                  {agent.presentation_message}
                </span>
              ) : null}
            </button>
          ))}
        </div>
      </div>
    </div>
  );
});
