/*
 * Draws the bell with its unread badge and a panel with unread notifications, a collapsible list
 * of read ones and the switch for desktop notifications. The lists come from the notification
 * store, and MobX observers redraw them when it changes. Opening the panel sets a local flag and
 * the store's flag together, then an effect requests the unread list. While mounted, the component
 * also lends its router to clicks on desktop notifications, which happen outside React.
 */
import { observer } from 'mobx-react-lite';
import { type CSSProperties, useContext, useEffect, useRef, useState } from 'react';
import { NotificationStoreContext, useNavigation } from '../session/contexts';
import { in_background } from '../session/requests/background';
import { HeaderButton, plain_button } from '../web-kit/buttons';
import { BellIcon, ChevronIcon } from '../web-kit/icons';
import { web_components } from '../web-kit/web-components';
import {
  desktopNotificationsSupported,
  getDesktopNotificationPermission,
  isDesktopNotificationsEnabled,
  requestDesktopNotificationPermission,
  setDesktopNotificationsEnabled,
} from './desktop';
import { navigateTo, setDesktopNotificationNavigator } from './navigate';
import type { NotificationStore, ServerNotification } from './notification-store';
import { type NotificationTarget, resolveNotificationPath } from './notification-target';

const grey = '#6b7280';
const line = '1px solid #e5e7eb';
const note: CSSProperties = { padding: '12px 16px', color: grey, fontSize: 14 };
const wide_row: CSSProperties = {
  ...plain_button,
  display: 'flex',
  alignItems: 'center',
  gap: 4,
  width: '100%',
  boxSizing: 'border-box',
  padding: '10px 16px',
  fontSize: 14,
  textAlign: 'left',
};

/** Formats epoch milliseconds, a number or its digits as text, in the browser's language. */
function time_text(created_at: unknown): string {
  // `Number(null)` and `Number('')` are both 0, which would show a date in 1970, so missing values
  // are sorted out first.
  if (created_at === null || created_at === undefined || created_at === '') return '';
  const time = new Date(Number(created_at));
  return Number.isNaN(time.getTime()) ? '' : time.toLocaleString();
}

interface RowProps {
  n: ServerNotification;
  store: NotificationStore;
  onNavigate?(target: NotificationTarget): unknown;
}

export const NotificationRow = ({ n, store, onNavigate }: RowProps) => (
  <button
    type="button"
    onClick={() => {
      // The mark is sent in the background, so following the target doesn't wait for the server. A
      // row that is already read sends nothing.
      if (!n.is_read) in_background(store.markAsRead(n.id));
      const target = resolveNotificationPath(n);
      if (target) onNavigate?.(target);
    }}
    style={{
      ...wide_row,
      display: 'block',
      borderBottom: line,
      background: n.is_read ? undefined : '#eff6ff',
      opacity: n.is_read ? 0.7 : 1,
    }}
  >
    <span style={{ display: 'flex', gap: 8, alignItems: 'baseline' }}>
      <b
        style={{
          flex: 1,
          minWidth: 0,
          overflow: 'hidden',
          textOverflow: 'ellipsis',
          whiteSpace: 'nowrap',
          fontWeight: 600,
        }}
      >
        {n.title}
      </b>
      <small style={{ color: grey }}>{time_text(n.created_at)}</small>
    </span>
    {n.body ? (
      <span
        style={{
          display: '-webkit-box',
          WebkitBoxOrient: 'vertical',
          WebkitLineClamp: 2,
          overflow: 'hidden',
          overflowWrap: 'anywhere',
          whiteSpace: 'pre-line',
          color: '#374151',
        }}
      >
        {n.body.replaceAll('\\n', '\n')}
      </span>
    ) : null}
  </button>
);

/**
 * The badge grows with its text: 7 fits an 18 by 18 circle, 42 gets side padding and becomes a
 * pill, and 100 or more is shown as "99+".
 */
const Badge = ({ count }: { count: number }) => (
  <span
    style={{
      position: 'absolute',
      top: 2,
      left: 20,
      boxSizing: 'border-box',
      minWidth: 18,
      height: 18,
      padding: count > 9 ? '0 5px' : 0,
      borderRadius: 9,
      background: '#dc2626',
      color: 'white',
      font: '600 11px/18px sans-serif',
      textAlign: 'center',
    }}
  >
    {count > 99 ? '99+' : count}
  </span>
);

/** The user's on/off choice for desktop notifications, together with the browser's permission. */
function useDesktopSwitch() {
  // The functions are passed, not called, so React runs them for the first render only. Later
  // changes come in through `read_again` or the toggle.
  const [supported] = useState(desktopNotificationsSupported);
  const [permission, set_permission] = useState(getDesktopNotificationPermission);
  const [enabled, set_enabled] = useState(isDesktopNotificationsEnabled);

  function turn(on: boolean) {
    setDesktopNotificationsEnabled(on);
    set_enabled(on);
  }
  return {
    supported,
    permission,
    enabled,
    // Permission can change in the browser's settings and the stored choice in another tab, and
    // neither redraws this component. The panel calls this at each opening to catch up.
    read_again() {
      set_permission(getDesktopNotificationPermission());
      set_enabled(isDesktopNotificationsEnabled());
    },
    async toggleDesktopNotifications() {
      if (!supported) return;
      if (enabled) return turn(false);
      let current = getDesktopNotificationPermission();
      // Only "default" means that the user hasn't decided yet, so only then is the browser asked.
      // If the answer is "denied", the switch stays off and the new permission state replaces the
      // button with the blocked message.
      if (current === 'default') {
        current = await requestDesktopNotificationPermission();
        set_permission(current);
      }
      if (current === 'granted') turn(true);
    },
  };
}

function DesktopSwitch({
  permission,
  enabled,
  toggleDesktopNotifications,
}: ReturnType<typeof useDesktopSwitch>) {
  if (permission === 'denied')
    return (
      <div style={{ ...note, borderTop: line }}>
        Desktop notifications are blocked in your browser settings.
      </div>
    );
  return (
    <button
      type="button"
      aria-pressed={enabled}
      onClick={() => in_background(toggleDesktopNotifications())}
      style={{ ...wide_row, borderTop: line }}
    >
      <span style={{ flex: 1 }}>Desktop notifications</span>
      <b style={{ color: enabled ? '#15803d' : grey }}>{enabled ? 'On' : 'Off'}</b>
    </button>
  );
}

interface ListProps {
  store: NotificationStore;
  onNavigate(target: NotificationTarget): unknown;
}

const UnreadList = observer(({ store, onNavigate }: ListProps) => {
  const { unread_notifications: unread, unread_refreshing } = store;
  // Rows that are already known stay visible during a refresh; "Loading…" appears only while there
  // is nothing to show.
  if (!unread.length)
    return <div style={note}>{unread_refreshing ? 'Loading…' : 'No unread notifications'}</div>;
  return unread.map(n => <NotificationRow key={n.id} n={n} store={store} onNavigate={onNavigate} />);
});

const ReadList = observer(({ store, onNavigate }: ListProps) => {
  const { read_notifications: read, read_refreshing } = store;
  // Unlike the unread list, this one shows "Loading…" in place of its rows, whether or not it has
  // some.
  if (read_refreshing) return <div style={note}>Loading…</div>;
  if (!read.length) return <div style={note}>No read notifications</div>;
  return read.map(n => <NotificationRow key={n.id} n={n} store={store} onNavigate={onNavigate} />);
});

/** The bell in the browser host's header, with the panel of notifications that it opens. */
export const NotificationCenter = observer(() => {
  const store = useContext(NotificationStoreContext);
  const navigation = useNavigation();
  const anchor = useRef<HTMLDivElement>(null);
  const [open, set_open] = useState(false);
  const [read_shown, set_read_shown] = useState(false);
  const desktop = useDesktopSwitch();

  useEffect(() => {
    setDesktopNotificationNavigator((path: string) => navigation.push(path));
    // Without this, a later click on a desktop notification would still call the navigation of an
    // unmounted component.
    return () => setDesktopNotificationNavigator();
  }, [navigation]);
  useEffect(() => {
    if (!open || !store) return;
    // The store drops its read notifications when the panel closes, so each opening starts with
    // that section collapsed and loads it again on demand.
    set_read_shown(false);
    desktop.read_again();
    // `desktop` is a new object on each render. As a dependency of this effect it would collapse
    // the read section and send another request on every render of the open panel.
    in_background(store.refreshUnread());
  }, [open, store]);
  // The store closes the panel when the user switches company or signs out.
  const is_panel_open = store?.is_panel_open;
  useEffect(() => {
    if (!is_panel_open) set_open(false);
  }, [is_panel_open]);
  // Stop polling for the list when the bell unmounts with its panel open.
  useEffect(() => () => store?.setPanelOpen(false), [store]);

  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render.
  if (!store) return null;
  const { unread_count } = store;
  function show(wanted: boolean) {
    set_open(wanted);
    // The store's flag matters beyond drawing: `refreshUnread` and the list's poll handler discard
    // answers while it is false. It is set here in the click, before the effect that requests the
    // list runs.
    store?.setPanelOpen(wanted);
  }
  function follow(target: NotificationTarget) {
    show(false);
    // Paths inside the app use the router at hand; other targets go to `navigateTo`, which opens
    // them in a new browser tab.
    if ('path' in target) navigation.push(target.path);
    else navigateTo(target);
  }
  function toggle_read() {
    set_read_shown(!read_shown);
    // `read_shown` still holds the value from before the click, so false means that the section is
    // being opened now.
    if (!read_shown) in_background(store?.loadReadNotificationsIfNeeded());
  }

  const { DropDown, Paper } = web_components;
  return (
    <div ref={anchor} style={{ position: 'relative', display: 'inline-flex' }}>
      <HeaderButton label="Notifications" aria-expanded={open} onClick={() => show(!open)}>
        <BellIcon />
        {unread_count > 0 ? <Badge count={unread_count} /> : null}
      </HeaderButton>
      <DropDown
        anchor={anchor}
        open={open}
        modifiers={{ width: 360, left: -320 }}
        closeOnClickOutside
        onClose={() => show(false)}
      >
        <Paper shadowClass="shadow-md">
          <div style={{ display: 'flex', alignItems: 'center', padding: '12px 16px', borderBottom: line }}>
            <b style={{ flex: 1 }}>Notifications</b>
            <button
              type="button"
              onClick={() => in_background(store.markAllAsRead())}
              style={{ ...plain_button, fontSize: 14, color: 'rgb(var(--color-primary))' }}
            >
              Mark all read
            </button>
          </div>
          <div style={{ maxHeight: 320, overflowY: 'auto' }}>
            <UnreadList store={store} onNavigate={follow} />
            <button type="button" aria-expanded={read_shown} onClick={toggle_read} style={wide_row}>
              <ChevronIcon expanded={read_shown} />
              Read
            </button>
            {read_shown ? <ReadList store={store} onNavigate={follow} /> : null}
          </div>
          {desktop.supported ? <DesktopSwitch {...desktop} /> : null}
        </Paper>
      </DropDown>
    </div>
  );
});
