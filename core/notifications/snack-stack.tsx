/*
 * Draws the snacks that the manager in `NotificationContext` holds, as a stack of cards inside a
 * portal. The components are MobX observers, so they draw again when the manager or a snack
 * changes, and they keep no state of their own. Clicks and pointer moves go back as calls to the
 * manager or to the snack, whose timers decide when a card leaves. The progress bar only mirrors
 * such a timer and ends nothing itself.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useRef } from 'react';
import { uptime } from '../expr/clock';
import { NotificationContext } from '../session/contexts';
import type { SnackLevel, SnackNotification } from '../session/notices/snacks';
import { plain_button } from '../web-kit/buttons';
import { Portal } from '../web-kit/portal';

/** The colour and the icon of each level. Icons are SVG paths in a square of 24. */
const looks: { [name in SnackLevel]: [color: string, path: string] } = {
  success: ['#10b981', 'M12 3a9 9 0 1 0 0 18a9 9 0 0 0 0-18M8 12l3 3l5-6'],
  info: ['#3b82f6', 'M12 3a9 9 0 1 0 0 18a9 9 0 0 0 0-18M12 11v5M12 8v.01'],
  warning: ['#f59e0b', 'M12 4L2.5 20h19zM12 10v4M12 17v.01'],
  error: ['#ef4444', 'M12 3a9 9 0 1 0 0 18a9 9 0 0 0 0-18M9 9l6 6M15 9l-6 6'],
};
const cross = 'M6 6l12 12M18 6L6 18';

/**
 * The stroke uses `currentColor`, so the icon takes the colour of the card or button around it.
 * Screen readers skip it, because the text or the button's label already says what it means.
 */
const Sign = ({ path, size = 22 }: { path: string; size?: number }) => (
  <svg width={size} height={size} viewBox="0 0 24 24" aria-hidden="true" style={{ flexShrink: 0 }}>
    <path d={path} fill="none" stroke="currentColor" strokeWidth="2" strokeLinecap="round" />
  </svg>
);

/**
 * The shrinking bar that shows a snack's remaining time. It is mounted anew, by `restart_key`, when that time starts
 * again.
 */
function Progress({ snack }: { snack: SnackNotification }) {
  const bar = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const duration = snack.timeout || 0;
    const run = bar.current?.animate([{ width: '100%' }, { width: '0%' }], { duration, fill: 'forwards' });
    // A paused snack has no timer, and `remaining` is then exact. While the timer runs, the time
    // since `started_at` has to be counted as well.
    const counted = snack.timer === null ? 0 : uptime() - snack.started_at;
    // The animation starts where the timer stands. With a timeout of 5000, 3000 remaining and 1000
    // counted since the start, it begins at 3000, so the bar is 40% wide.
    if (run) run.currentTime = duration - snack.remaining + counted;
    // Without the cancel, an animation on a bar that is gone or belongs to another snack would go
    // on.
    return () => run?.cancel();
  }, [snack]);
  return (
    <div
      ref={bar}
      style={{ position: 'absolute', left: 0, bottom: 0, height: 3, background: 'currentColor' }}
    />
  );
}

export const SnackCard = observer(({ snack }: { snack: SnackNotification }) => {
  // A level without an entry in `looks` is drawn as "info" instead of failing.
  const [color, path] = looks[snack.level] ?? looks.info;
  // Screen readers announce an "alert" at once, but a "status" only when they are idle.
  // `data-leaving` is left out entirely unless the card is fading.
  return (
    <div
      role={snack.level === 'error' ? 'alert' : 'status'}
      data-leaving={snack.leaving || undefined}
      style={{
        position: 'relative',
        display: 'flex',
        alignItems: 'center',
        gap: 12,
        padding: '12px 16px',
        overflow: 'hidden',
        borderRadius: 8,
        background: 'white',
        boxShadow: '0 4px 12px rgba(0,0,0,.2)',
        opacity: snack.leaving ? 0 : 1,
        transition: 'opacity 150ms',
        color,
      }}
    >
      <Sign path={path} />
      <span style={{ flex: 1, color: '#111827', overflowWrap: 'anywhere' }}>{snack.text}</span>
      {snack.count > 1 ? <span>×{snack.count}</span> : null}
      {snack.action ? (
        <button type="button" style={plain_button} onClick={() => snack.runAction()}>
          {snack.action.label}
        </button>
      ) : null}
      <button
        type="button"
        aria-label="Dismiss"
        title="Dismiss"
        style={{ ...plain_button, color: '#6b7280' }}
        onClick={() => snack.remove()}
      >
        <Sign path={cross} size={18} />
      </button>
      {snack.timeout ? <Progress key={snack.restart_key} snack={snack} /> : null}
    </div>
  );
});

/** Shows the latest snacks, newest first. Their timers pause while the pointer is over them. */
export const SnackStack = observer(({ target }: { target: string }) => {
  const manager = useContext(NotificationContext);
  // The hook above has to run before this return, since React needs the same hooks in each render.
  if (!manager.snack_queue.length) return null;
  // Snacks that are queued but not visible appear only as this number. The button below clears the
  // snacks through the manager.
  const { hidden_snack_count } = manager;
  return (
    <Portal target={target}>
      <section
        aria-label="Notifications"
        onPointerEnter={() => manager.pauseSnacks()}
        onPointerLeave={() => manager.resumeSnacks()}
        style={{
          // Not "fixed": the stack would cover buttons at the end of the page.
          position: 'sticky',
          bottom: 16,
          margin: '8px 16px 8px auto',
          zIndex: 50,
          display: 'grid',
          gap: 8,
          width: 'min(380px, calc(100vw - 32px))',
        }}
      >
        {[...manager.visible_snacks].reverse().map(snack => (
          <SnackCard key={snack.id} snack={snack} />
        ))}
        {hidden_snack_count > 0 ? (
          <button
            type="button"
            style={{ ...plain_button, color: '#374151' }}
            onClick={() => manager.clearSnacks()}
          >
            {hidden_snack_count} more · Clear all
          </button>
        ) : null}
      </section>
    </Portal>
  );
});
