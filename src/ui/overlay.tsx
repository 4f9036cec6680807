import { type ReactNode, useEffect, useRef, useState } from 'react';
import { type StyleProp, StyleSheet, Text, useWindowDimensions, View, type ViewStyle } from 'react-native';
import { AboveKeyboard } from '../host/above-keyboard';
import { remember_focus } from '../host/keys';
import { IconButton } from './icon-button';
import { useInterruption } from './interruption';
import { useOpenWindow } from './open-windows';
import { useIsPhoneLandscape } from './phone-landscape';
import { Pressable } from './pressable';
import { SafeArea } from './safe-area';
import { ScrollView } from './scroll-view';
import { no_outline } from './text-field';
import { ToastLayer } from './toast';
import { elevation, fills_row, radii, spacing, typography, useTokens } from './tokens';
import { useVisibleInput } from './visible-input';
import { Window } from './window';

interface OverlayProps {
  open: boolean;
  /** Called by the back key, Escape and a tap beside the content. Without it, only the content can close it. */
  onClose?: () => void;
  /** Called only by the back key and Escape, for content that a tap beside it must not close. */
  onBack?: () => void;
  animation?: 'fade' | 'slide' | 'none';
  /** With "high", the content begins at 30% of the window's height. */
  align?: 'center' | 'high' | 'bottom';
  /** The dialog's name for screen readers. */
  label?: string;
  /** Set when the content is a `Screen`. The core tracks those itself, so `is_window_open` ignores them. */
  of_screen?: boolean;
  /** Set for a window that opens by itself, not by a press: the user may be typing, or about to press something. */
  interrupts?: boolean;
  children: ReactNode;
}

/** A window over the app with a dimmed backdrop. Toasts are drawn above it. */
export function Overlay({
  open: is_wanted,
  onClose,
  onBack = onClose,
  animation = 'fade',
  align = 'center',
  label,
  of_screen = false,
  interrupts = false,
  children,
}: OverlayProps) {
  const { colors } = useTokens();
  const interruption = useInterruption(interrupts);
  const open = is_wanted && interruption !== 'waiting';
  const is_covered = interruption === 'covered';
  useOpenWindow(is_wanted && !of_screen);
  const { height } = useWindowDimensions();
  const [room, set_room] = useState(0);
  // Remember the focused element during the render: the content may take the focus as soon as it is mounted.
  const give_back = useRef<() => void>(undefined);
  if (open) give_back.current ??= remember_focus();
  useEffect(() => {
    if (!open) return;
    return () => {
      give_back.current?.();
      give_back.current = undefined;
    };
  }, [open]);
  if (!open) return null;
  return (
    <Window
      transparent
      visible
      animationType={animation}
      onRequestClose={() => !is_covered && onBack?.()}
      statusBarTranslucent
      aria-label={label}
    >
      <View style={StyleSheet.absoluteFill}>
        {/* The backdrop is hidden from screen readers, whose users close the overlay by a button in its content.
            It reaches above the window, so that it seems to stand still while it slides in with the content. */}
        <Pressable
          aria-hidden
          tabIndex={-1}
          style={() => [
            StyleSheet.absoluteFill,
            { top: -height, backgroundColor: colors.surface.overlay },
            no_outline,
          ]}
          onPress={onClose}
        />
        <SafeArea pointerEvents="box-none">
          <AboveKeyboard
            in_window
            style={[styles.fill, align === 'high' ? { paddingTop: height * 0.3 } : styles[align]]}
          >
            <View
              style={styles.content}
              pointerEvents="box-none"
              onLayout={event => set_room(event.nativeEvent.layout.y)}
            >
              {children}
            </View>
          </AboveKeyboard>
        </SafeArea>
      </View>
      {/* Takes all touches. Android would leave out an empty view if it were `collapsable`. */}
      {is_covered ? <View aria-hidden collapsable={false} style={StyleSheet.absoluteFill} /> : null}
      <ToastLayer room={room} of_screen={of_screen} />
    </Window>
  );
}

interface EdgeSheetProps {
  /** Takes the full width of a tablet, for long texts. */
  wide?: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** The card of an overlay at the lower edge. Its background continues below the system's navigation bar. */
export function EdgeSheet({ wide, style, children }: EdgeSheetProps) {
  const ground = { backgroundColor: useTokens().colors.surface.raised };
  return (
    <View style={[styles.edge, wide && styles.full]}>
      <View style={[styles.edge_card, ground, style]}>{children}</View>
      <View style={[styles.below, ground]} />
    </View>
  );
}

interface SheetProps extends Pick<OverlayProps, 'open' | 'children'> {
  title?: string;
  onClose: () => void;
  /** Called by a tap beside the card and by the back key, if that differs from the close button. */
  onLeave?: () => void;
  /** Label of the close button. */
  close_label: string;
  /** Stays in view below the scrolling content. */
  footer?: ReactNode;
  /** Set to false when the children scroll by themselves, as a list does. */
  scroll?: boolean;
  /** Takes nearly all the width of a phone, for controls side by side. */
  wide?: boolean;
  /** Keeps its upper edge in place when the content gets shorter, so that a search box doesn't move while typing. */
  steady?: boolean;
}

/** A card with a title and a close button, over the app. */
export function Sheet({
  open,
  title,
  onClose,
  onLeave = onClose,
  close_label,
  footer,
  scroll = true,
  wide,
  steady,
  children,
}: SheetProps) {
  const { colors } = useTokens();
  const { height } = useWindowDimensions();
  const is_landscape = useIsPhoneLandscape();
  const most = is_landscape ? height : height * 0.85;
  const scroller = useRef<ScrollView>(null);
  const keep_input_visible = useVisibleInput(scroller);
  return (
    <Overlay open={open} onClose={onLeave} animation="slide" label={title}>
      <View pointerEvents="box-none" style={[styles.place, steady && { height: most }]}>
        <View
          style={[
            styles.card,
            { backgroundColor: colors.surface.raised, maxHeight: most },
            wide && styles.wide,
          ]}
        >
          <View
            style={[styles.header, is_landscape && styles.low_header, { borderColor: colors.border.subtle }]}
          >
            <IconButton name="close" size={24} color="primary" label={close_label} onPress={onClose} />
            <Text role="heading" numberOfLines={2} style={[styles.title, { color: colors.text.primary }]}>
              {title}
            </Text>
          </View>
          {scroll ? (
            <ScrollView ref={scroller} onLayout={keep_input_visible} style={styles.shrink}>
              {children}
            </ScrollView>
          ) : (
            <View style={styles.shrink}>{children}</View>
          )}
          {footer ? <View style={[styles.footer, is_landscape && styles.low_footer]}>{footer}</View> : null}
        </View>
      </View>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  center: { justifyContent: 'center' },
  bottom: { justifyContent: 'flex-end' },
  content: { alignItems: 'center', maxHeight: '100%' },
  edge: { width: '100%', maxWidth: 640, flexShrink: 1 },
  full: { maxWidth: '100%' },
  edge_card: {
    flexShrink: 1,
    borderTopLeftRadius: 20,
    borderTopRightRadius: 20,
    overflow: 'hidden',
  },
  // Higher than any navigation bar. The window cuts off the rest.
  below: { position: 'absolute', top: '100%', left: 0, right: 0, height: 100 },
  place: { width: '100%', alignItems: 'center', flexShrink: 1 },
  card: {
    width: '85%',
    maxWidth: 560,
    flexShrink: 1,
    borderRadius: radii.lg,
    overflow: 'hidden',
    ...elevation.high,
  },
  wide: { width: '96%' },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: 56,
    paddingLeft: spacing.xs,
    paddingRight: spacing.lg,
    paddingVertical: spacing.xs,
    borderBottomWidth: 1,
  },
  low_header: { minHeight: 44, paddingVertical: 0 },
  title: { ...typography.title, ...fills_row, marginLeft: spacing.xs },
  shrink: { flexShrink: 1 },
  footer: { padding: spacing.lg, alignItems: 'flex-end' },
  low_footer: { paddingVertical: spacing.xs },
});
