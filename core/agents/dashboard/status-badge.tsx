/*
 * Shows a session's run status as a colored dot with an optional label. The status, or "stale" in
 * its place, is looked up in a table of labels and colors, and a status that is not in the table
 * renders nothing.
 */
import { isSessionRunStale } from '../sessions';
import type { AgentSessionRecord } from '../types';

const looks = new Map([
  ['running', ['Running', '#16a34a']],
  ['waiting_for_human', ['Waiting', '#f59e0b']],
  ['waiting_for_parent', ['Waiting for agent', '#6366f1']],
  ['error', ['Error', '#dc2626']],
  ['stale', ['Stale', '#9ca3af']],
] as const);

/** Makes the dot of a running session pulse, without a style sheet. */
function pulse(dot: HTMLElement | null) {
  // Both calls are optional: the dot can be null, and some environments have no `animate`.
  const beat = dot?.animate?.([{ opacity: 1 }, { opacity: 0.35 }, { opacity: 1 }], {
    duration: 1600,
    iterations: Number.POSITIVE_INFINITY,
  });
  // React calls the returned function when it detaches the ref, which ends the otherwise endless
  // animation.
  return () => beat?.cancel();
}

interface Props {
  session?: Pick<AgentSessionRecord, 'runtime_status' | 'last_activity_at'> | null;
  showLabel?: boolean;
  className?: string;
}

/** A colored dot for sessions that work, wait or have failed. Idle sessions have none. */
export function SessionStatusBadge({ session, showLabel = true, className = '' }: Props) {
  // Stale wins over the stored status, so a run that has gone quiet is not shown as running and
  // does not pulse.
  const status = isSessionRunStale(session as AgentSessionRecord) ? 'stale' : session?.runtime_status;
  const look = looks.get(status as 'stale');
  if (!look) return null;
  const [label, color] = look;
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={className}
      style={{ display: 'inline-flex', alignItems: 'center', gap: 6, flexShrink: 0 }}
    >
      <span
        key={status}
        ref={status === 'running' ? pulse : undefined}
        style={{ width: 8, height: 8, borderRadius: 4, background: color }}
      />
      {showLabel ? (
        <small style={{ color: '#4b5563', fontSize: 11, textTransform: 'uppercase' }}>{label}</small>
      ) : null}
    </span>
  );
}
