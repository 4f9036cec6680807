import { observable, runInAction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useCallback, useEffect, useRef, useState } from 'react';
import {
  AccessibilityInfo,
  Animated,
  Platform,
  StyleSheet,
  Text,
  useWindowDimensions,
  View,
} from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Icon, type IconProps } from './icon';
import { MovedAt } from './moved-rows';
import { Pressable } from './pressable';
import { ScrollView } from './scroll-view';
import { on_its_way } from './second-press';
import { elevation, fills_row, radii, spacing, typography, useTokens } from './tokens';

export type ToastType = 'success' | 'info' | 'error';

interface ToastOptions {
  type: ToastType;
  text: string;
  /** How long the toast stays, in ms. With Infinity it stays until the caller hides it. */
  duration?: number;
  /** Adds a button, which also closes the toast. */
  action?: { label: string; run(): unknown };
}

interface Toast extends ToastOptions {
  id: number;
  shown: number;
  /** One for each message that it shows. It disappears with the last one. */
  holds: Set<object>;
  /** The layer of the dialog that was open when the toast appeared, if that dialog shows a `Screen`. */
  dialog?: Layer;
}

interface Layer {
  of_screen: boolean;
}

const durations: { [name in ToastType]: number } = { success: 3000, info: 4500, error: 6000 };
const most_shown = 3;
/** In ms: errors closer together than this become one toast. */
const together = 300;
/** In ms for each letter. Callers give the time for their own text, but errors that become one toast are read together. */
const reading = 60;
/** In ms: a younger toast may not have been read yet, so it stays when old ones are removed. */
const settled = 1500;

const toasts = observable.array<Toast>([], { deep: false });
/** One layer for the app's root and for each dialog, which is a window of its own. The newest one draws the toasts. */
const layers = observable.array<Layer>([], { deep: false });
/** Whether a dialog or another window covers the app's main window. */
export const is_covered = () => layers.length > 1;
let last_id = 0;

/** Keeps the toast for this time, or until the caller lets go of it by the function that this returns. */
function hold({ holds }: Toast, duration: number): () => void {
  const own = {};
  holds.add(own);
  const let_go = () => {
    holds.delete(own);
    if (!holds.size) remove(toasts.filter(toast => toast.holds === holds));
  };
  if (duration < Number.POSITIVE_INFINITY) setTimeout(let_go, duration);
  return let_go;
}

/** Shows a toast. Returns functions that change its text and that hide it. */
export function show_toast({ type, text, duration = durations[type], action }: ToastOptions) {
  const dialog = layers.findLast(({ of_screen }) => of_screen);
  const toast: Toast = observable(
    {
      type,
      text,
      duration,
      action,
      id: ++last_id,
      shown: performance.now(),
      dialog,
      holds: new Set<object>(),
    },
    { dialog: false, action: false, holds: false },
  );
  runInAction(() => {
    const last = toasts.at(-1);
    // The refusal of an action and the advice to it arrive as two errors within a moment. Show them in one toast.
    if (last && type === 'error' && last.type === 'error' && toast.shown - last.shown < together) {
      toasts.remove(last);
      const { words } = split_sign(text);
      // Leave out lines that the new text repeats.
      const others = last.text.split('\n').filter(line => !words.includes(split_sign(line).words));
      if (others.length) {
        toast.text = [...others, words].join('\n');
        toast.duration = Math.max(last.duration!, duration, reading * toast.text.length);
        toast.holds = last.holds;
      }
    }
    // A success shows that the user has dealt with earlier errors.
    if (type === 'success') remove_old(former => former.type === 'error');
    toasts.push(toast);
    if (toasts.length > most_shown) toasts.shift();
  });
  announce(text);
  const hide = hold(toast, toast.duration!);
  const say = (words: string) =>
    runInAction(() => {
      toast.text = words;
    });
  return { say, hide };
}

/**
 * Lets the iPhone's screen reader say a notice. Other systems do so by themselves, because of the card's `aria-live`.
 * With `queue`, it also says the notice when the focus moves at the same time, as after a dialog closes.
 */
function announce(text: string) {
  if (Platform.OS !== 'ios') return;
  AccessibilityInfo.announceForAccessibilityWithOptions(split_sign(text).words, { queue: true });
}

const toast_with = (words: string) => toasts.find(({ text }) => text.includes(words));
export const is_toast_shown = (words: string): boolean => !!toast_with(words);

/** Like `show_toast`, for words that a toast shows already. Undefined if there is none. */
export function keep_toast(words: string, duration: number): (() => void) | undefined {
  const toast = toast_with(words);
  return toast && hold(toast, duration);
}

function remove(old: readonly Toast[]) {
  runInAction(() => {
    for (const toast of old) toasts.remove(toast);
  });
}

/** Called when the session changes: old messages don't concern the next user. */
export function clear_toasts() {
  runInAction(() => toasts.clear());
}

/** Toasts that have only just appeared stay. */
function remove_old(which: (toast: Toast) => boolean) {
  remove(toasts.filter(toast => performance.now() - toast.shown > settled && which(toast)));
}

/** Called when the user goes to another page. Removes old toasts, except those for work that is still running. */
export const leave_toasts_behind = () => remove_old(({ duration }) => duration !== Number.POSITIVE_INFINITY);

/** Callers begin the text with an emoji. The toast shows an icon in its place, which looks the same on every device. */
const signs: { [name: string]: IconProps['name'] } = {
  '✅': 'check-circle',
  ℹ️: 'info',
  '⚠️': 'warning',
  '❌': 'error',
};

function split_sign(text: string): { icon?: IconProps['name']; words: string } {
  const at = text.indexOf(' ');
  const icon = signs[text.slice(0, at)];
  return icon ? { icon, words: text.slice(at + 1) } : { words: text };
}

interface ToastCardProps {
  toast: Toast;
  /** In points: the height for the words. */
  room?: number;
  /** Set while only one of several cards is shown. */
  is_stacked?: boolean;
  /** Set for a card that is not shown. It stays mounted, so that screen readers don't say it again later. */
  is_behind?: boolean;
  /** Shows all cards and words. While some are hidden, a press calls this instead of closing the toast. */
  expand?: () => void;
}

const ToastCard = observer(({ toast, room, is_stacked, is_behind, expand }: ToastCardProps) => {
  const { colors } = useTokens();
  const appear = useState(() => new Animated.Value(0))[0];
  useEffect(() => {
    Animated.timing(appear, { toValue: 1, duration: 180, useNativeDriver: false }).start();
  }, [appear]);
  const [height, set_height] = useState(0);
  const came_at = useState(() => performance.now())[0];
  const { bg, fg, border } = colors.state[toast.type];
  const { icon, words } = split_sign(toast.text);
  const translateY = appear.interpolate({ inputRange: [0, 1], outputRange: [-12, 0] });
  const is_success = toast.type === 'success';
  const hides = !!expand && (is_stacked || height > room! + 1);
  const action = hides ? undefined : toast.action;
  const text = (
    <Text style={[typography.body, is_success && styles.brief_words, { color: fg }]}>{words}</Text>
  );
  return (
    <Animated.View
      style={[
        styles.place,
        is_success && styles.brief,
        is_behind && styles.behind,
        { opacity: appear, transform: [{ translateY }] },
      ]}
    >
      <View style={[styles.card, { backgroundColor: bg, borderColor: border }]}>
        {/* Closes the toast at once, but not by a touch that began before the toast was there. */}
        <MovedAt value={() => came_at - on_its_way}>
          <Pressable
            role={toast.type === 'error' ? 'alert' : ('status' as 'alert')}
            aria-live={toast.type === 'error' ? 'assertive' : 'polite'}
            aria-label={toast.text}
            repeats={hides ? undefined : 'close notice'}
            onPress={() => (hides ? expand() : remove([toast]))}
            style={[styles.notice, action && styles.beside_action]}
          >
            {icon ? <Icon name={icon} size={22} color={fg} /> : null}
            {is_success ? (
              text
            ) : (
              <ScrollView
                scrollEnabled={!hides}
                keyboardShouldPersistTaps="always"
                onContentSizeChange={(_width, height) => set_height(height)}
                style={[fills_row, { maxHeight: room }]}
              >
                {text}
              </ScrollView>
            )}
            {hides ? <Icon name="expand-more" size={24} color={fg} /> : null}
          </Pressable>
        </MovedAt>
        {action ? (
          <MovedAt value={() => came_at}>
            <Pressable
              role="button"
              onPress={() => {
                remove([toast]);
                action.run();
              }}
              style={styles.action}
            >
              <Text style={[typography.titleSmall, { color: fg }]}>{action.label}</Text>
            </Pressable>
          </MovedAt>
        ) : null}
      </View>
    </Animated.View>
  );
});

interface NoticesProps {
  toasts: readonly Toast[];
  /** In points of the window: the upper edge of the first card. */
  top: number;
  /** Shows two lines of one toast, because more would cover a dialog or the menu. */
  is_brief: boolean;
}

/** All toasts but successes. They cover only a part of the screen until the user presses them to read the rest. */
const Notices = observer(({ toasts, top, is_brief }: NoticesProps) => {
  const { height, fontScale } = useWindowDimensions();
  const [is_expanded, set_expanded] = useState(false);
  const is_stacked = is_brief && !is_expanded && toasts.length > 1;
  const front = toasts.findLast(({ type }) => type === 'error') ?? toasts.at(-1);
  const line = typography.body.lineHeight * fontScale;
  const share = (is_expanded ? height - top - below_bars : height / 3) / toasts.length;
  const room = line * (is_brief && !is_expanded ? 2 : Math.max(2, Math.floor(share / line)));
  const expand = () => {
    set_expanded(true);
    // The user begins to read only now. Toasts without an end disappear with the work that they report.
    for (const toast of toasts) if (toast.duration !== Number.POSITIVE_INFINITY) hold(toast, toast.duration!);
  };
  return toasts.map(toast => (
    <ToastCard
      key={toast.id}
      toast={toast}
      room={room}
      is_stacked={is_stacked}
      is_behind={is_stacked && toast !== front}
      expand={is_expanded ? undefined : expand}
    />
  ));
});

/** Height of a header with the bar of a list or form below it. */
const below_bars = 120;
/** Height of a toast with two lines. */
const least_room = 62;

/** Lower edges of the views that toasts must not cover, in points of the window. */
const without_toasts = observable.map<object, number>([], { deep: false });

/**
 * Keeps a view free of toasts while `active`, such as the filters of a list: toasts appear below it. Don't use it for
 * parts of a scrolling page, which can be anywhere.
 */
export function useNoToastsOver(active: boolean) {
  const ref = useRef<View>(null);
  const onLayout = useCallback(() => {
    ref.current?.measureInWindow((_x, y, _width, height) =>
      runInAction(() => {
        if (active && ref.current && height) without_toasts.set(ref, y + height);
        else without_toasts.delete(ref);
      }),
    );
  }, [active]);
  useEffect(() => {
    onLayout();
    return () => runInAction(() => void without_toasts.delete(ref));
  }, [onLayout]);
  return { ref, onLayout };
}

/**
 * Draws the toasts above its siblings. They appear below the header and the bar with "Save", which users press next.
 * The lower edge is no better place: there are the keyboard and the text being typed.
 * A success follows nearly every press on "Save", so it must not cover the record: it appears over the header's title,
 * and lets all taps through.
 * The app's root and every overlay contain one layer. An overlay passes the `room` above its content: if there is some,
 * toasts cover the top of its card rather than its first field.
 */
export const ToastLayer = observer(({ room, of_screen = false }: { room?: number; of_screen?: boolean }) => {
  const [me] = useState<Layer>(() => ({ of_screen }));
  const insets = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  useEffect(() => {
    runInAction(() => layers.push(me));
    return () => {
      runInAction(() => layers.remove(me));
      // Errors of a form no longer matter once its dialog is closed.
      remove_old(({ dialog, type }) => dialog === me && type === 'error');
    };
  }, [me]);
  if (layers.at(-1) !== me || !toasts.length) return null;
  const free = Math.max(insets.top + below_bars, ...(room === undefined ? without_toasts.values() : []));
  // The open menu leaves no room below it, so toasts cover its logo.
  const is_full = free + least_room > height;
  const top = room || is_full ? insets.top : free;
  const successes = toasts.filter(({ type }) => type === 'success');
  const others = toasts.filter(({ type }) => type !== 'success');
  return (
    <View style={[styles.layer, { top: insets.top + spacing.xs }]}>
      <View style={[styles.successes, { minHeight: top - insets.top }]}>
        {successes.map(toast => (
          <ToastCard key={toast.id} toast={toast} />
        ))}
      </View>
      {others.length ? <Notices toasts={others} top={top} is_brief={room !== undefined || is_full} /> : null}
    </View>
  );
});

const styles = StyleSheet.create({
  layer: {
    position: 'absolute',
    left: 0,
    right: 0,
    zIndex: 10000,
    elevation: 10000,
    alignItems: 'center',
    paddingHorizontal: spacing.lg,
    pointerEvents: 'box-none',
  },
  successes: { maxWidth: '100%', pointerEvents: 'none' },
  place: { width: '100%', maxWidth: 480, marginBottom: spacing.sm },
  brief: { width: 'auto' },
  behind: { height: 0, marginBottom: 0, overflow: 'hidden' },
  brief_words: { flexShrink: 1 },
  card: {
    flexDirection: 'row',
    borderWidth: 1,
    borderRadius: radii.lg,
    minHeight: 52,
    ...elevation.high,
  },
  notice: {
    flexDirection: 'row',
    flexShrink: 1,
    flexGrow: 1,
    alignItems: 'center',
    gap: spacing.md,
    paddingVertical: spacing.sm,
    paddingHorizontal: spacing.lg,
  },
  beside_action: { paddingRight: 0 },
  action: { justifyContent: 'center', paddingLeft: spacing.md, paddingRight: spacing.lg },
});
