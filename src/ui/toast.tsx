import { observable, runInAction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useCallback, useEffect, useRef, useState } from 'react';
import { Animated, StyleSheet, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Icon, type IconProps } from './icon';
import { Pressable } from './pressable';
import { elevation, fills_row, radii, spacing, typography, useTokens } from './tokens';

export type ToastType = 'success' | 'info' | 'error';

interface ToastOptions {
  type: ToastType;
  text: string;
  /** How long it stays, in ms; Infinity until it is taken away. */
  duration?: number;
}

interface Toast extends ToastOptions {
  id: number;
  shown: number;
  /** The layer of the dialog that was open when it came up, if that dialog shows a screen. */
  dialog?: Layer;
}

interface Layer {
  of_screen: boolean;
}

const durations: { [name in ToastType]: number } = { success: 3000, info: 4500, error: 6000 };
const most_shown = 3;
/** In ms. */
const together = 300;
const settled = 1500;

const toasts = observable.array<Toast>([], { deep: false });
/** Open dialogs lie in windows of their own, so the toasts are drawn by the layer that opened last. */
const layers = observable.array<Layer>([], { deep: false });
/** Whether a dialog, or another window, lies over the app's own. */
export const is_covered = () => layers.length > 1;
let last_id = 0;

/** Answers what changes its text, and what takes it away again. */
export function show_toast({ type, text, duration = durations[type] }: ToastOptions) {
  const dialog = layers.findLast(({ of_screen }) => of_screen);
  const toast: Toast = observable(
    { type, text, duration, id: ++last_id, shown: performance.now(), dialog },
    { dialog: false },
  );
  const end = () => dismiss(toast);
  let hide = end;
  runInAction(() => {
    const last = toasts.at(-1);
    // A refusal and what to do about it come together: one thing went wrong, so one notice says it.
    if (last && type === 'error' && last.type === 'error' && toast.shown - last.shown < together) {
      toasts.remove(last);
      const { words } = split_sign(text);
      // The later one may say the same, and where.
      const others = last.text.split('\n').filter(line => !words.includes(split_sign(line).words));
      if (others.length) {
        toast.text = [...others, words].join('\n');
        // They are to be read, too.
        hide = () => {};
      }
    }
    // Done at last: the refusal before it has been dealt with. One of the same moment is news, though.
    if (type === 'success')
      for (const former of toasts.filter(each => each.type === 'error' && toast.shown - each.shown > settled))
        toasts.remove(former);
    toasts.push(toast);
    if (toasts.length > most_shown) toasts.shift();
  });
  if (duration < Number.POSITIVE_INFINITY) setTimeout(end, duration);
  const say = (words: string) =>
    runInAction(() => {
      toast.text = words;
    });
  return { say, hide };
}

export const is_toast_shown = (words: string): boolean => toasts.some(({ text }) => text.includes(words));

function dismiss(toast: Toast) {
  runInAction(() => toasts.remove(toast));
}

/** What was said in one session says nothing in the next. */
export function clear_toasts() {
  runInAction(() => toasts.clear());
}

function remove_old(which: (toast: Toast) => boolean) {
  const old = toasts.filter(toast => performance.now() - toast.shown > settled && which(toast));
  runInAction(() => {
    for (const toast of old) toasts.remove(toast);
  });
}

/** On another page old news is only in the way. What has just been done, or is still under way, goes along. */
export const leave_toasts_behind = () => remove_old(({ duration }) => duration !== Number.POSITIVE_INFINITY);

/** Above a question there is room for one notice: older ones would cover it. */
export function make_room_for_question() {
  const old = toasts.filter(({ duration }) => duration !== Number.POSITIVE_INFINITY).slice(0, -1);
  runInAction(() => {
    for (const toast of old) toasts.remove(toast);
  });
}

/** Callers put a sign before the text; drawn from the icon font it looks the same on every device. */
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

const ToastCard = observer(({ toast }: { toast: Toast }) => {
  const { colors } = useTokens();
  const appear = useState(() => new Animated.Value(0))[0];
  useEffect(() => {
    Animated.timing(appear, { toValue: 1, duration: 180, useNativeDriver: false }).start();
  }, [appear]);
  const { bg, fg, border } = colors.state[toast.type];
  const { icon, words } = split_sign(toast.text);
  const translateY = appear.interpolate({ inputRange: [0, 1], outputRange: [-12, 0] });
  return (
    <Animated.View style={[styles.place, { opacity: appear, transform: [{ translateY }] }]}>
      <Pressable
        role={toast.type === 'error' ? 'alert' : ('status' as 'alert')}
        aria-live={toast.type === 'error' ? 'assertive' : 'polite'}
        aria-label={toast.text}
        repeats="close notice"
        onPress={() => dismiss(toast)}
        style={[styles.card, { backgroundColor: bg, borderColor: border }]}
      >
        {icon ? <Icon name={icon} size={22} color={fg} /> : null}
        <Text style={[typography.body, styles.words, { color: fg }]}>{words}</Text>
      </Pressable>
    </Animated.View>
  );
});

/** As high as a header with the bar of a list or a form below it. */
const below_bars = 120;

/** Where what stands below those bars ends, in points of the window. */
const kept_clear = observable.map<object, number>([], { deep: false });

/**
 * For what people press or read next, such as a list's filters: toasts show below it while it is `active`. Not for parts
 * of a page that scrolls, which may lie anywhere.
 */
export function useKeptClear(active: boolean) {
  const ref = useRef<View>(null);
  const onLayout = useCallback(() => {
    ref.current?.measureInWindow((_x, y, _width, height) =>
      runInAction(() => {
        if (active && ref.current && height) kept_clear.set(ref, y + height);
        else kept_clear.delete(ref);
      }),
    );
  }, [active]);
  useEffect(() => {
    onLayout();
    return () => runInAction(() => void kept_clear.delete(ref));
  }, [onLayout]);
  return { ref, onLayout };
}

/**
 * Draws the toasts above its siblings, below the bars with the menu, the way back and "Save": people press these next.
 * At the foot are the keyboard and what they type in.
 * The root of the app and every overlay hold one. An overlay says how much `room` there is above its content: where
 * there is some, toasts rather cover the head of a card than its first field.
 */
export const ToastLayer = observer(({ room, of_screen = false }: { room?: number; of_screen?: boolean }) => {
  const [me] = useState<Layer>(() => ({ of_screen }));
  const insets = useSafeAreaInsets();
  useEffect(() => {
    runInAction(() => layers.push(me));
    return () => {
      runInAction(() => layers.remove(me));
      // Errors of a form are old news once its dialog is closed.
      remove_old(({ dialog, type }) => dialog === me && type === 'error');
    };
  }, [me]);
  if (layers.at(-1) !== me || !toasts.length) return null;
  const below = room === undefined ? [...kept_clear.values()] : [];
  const top = room ? insets.top : Math.max(insets.top + below_bars, ...below);
  return (
    <View style={[styles.layer, { top: top + spacing.xs }]}>
      {toasts.map(toast => (
        <ToastCard key={toast.id} toast={toast} />
      ))}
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
  place: { width: '100%', maxWidth: 480, marginBottom: spacing.sm },
  words: fills_row,
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    borderWidth: 1,
    borderRadius: radii.lg,
    minHeight: 52,
    paddingVertical: spacing.sm,
    paddingHorizontal: spacing.lg,
    ...elevation.high,
  },
});
