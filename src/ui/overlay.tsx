import { type ReactNode, useEffect, useRef, useState } from 'react';
import {
  ScrollView,
  type StyleProp,
  StyleSheet,
  Text,
  useWindowDimensions,
  View,
  type ViewStyle,
} from 'react-native';
import { AboveKeyboard } from '../host/above-keyboard';
import { remember_focus } from '../host/keys';
import { IconButton } from './icon-button';
import { useOnItsSide } from './on-its-side';
import { useOpenWindow } from './open-windows';
import { Pressable } from './pressable';
import { SafeArea } from './safe-area';
import { no_outline } from './text-field';
import { ToastLayer } from './toast';
import { elevation, fills_row, radii, spacing, typography, useTokens } from './tokens';
import { useTypedInSight } from './typed-in-sight';
import { Window } from './window';

interface OverlayProps {
  open: boolean;
  /** The back key, Escape and a tap beside the content. Without it only the content can close the overlay. */
  onClose?: () => void;
  /** For content that a tap beside it must not close: the back key and Escape alone. */
  onBack?: () => void;
  animation?: 'fade' | 'slide' | 'none';
  align?: 'center' | 'top' | 'bottom';
  /** Names the dialog for screen readers. */
  label?: string;
  /** It holds a screen: the core knows of those itself. */
  of_screen?: boolean;
  children: ReactNode;
}

/** A window over the app with a dimmed backdrop. Toasts stay visible above it. */
export function Overlay({
  open,
  onClose,
  onBack = onClose,
  animation = 'fade',
  align = 'center',
  label,
  of_screen = false,
  children,
}: OverlayProps) {
  const { colors } = useTokens();
  useOpenWindow(open && !of_screen);
  const [room, set_room] = useState(0);
  // Asked while drawing: the content may take the focus as soon as it is there.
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
      onRequestClose={() => onBack?.()}
      statusBarTranslucent
      aria-label={label}
    >
      <View style={[StyleSheet.absoluteFill, { backgroundColor: colors.surface.overlay }]}>
        {/* Behind the content and unnamed: a screen reader closes by the content's own button. */}
        <Pressable
          aria-hidden
          tabIndex={-1}
          style={[StyleSheet.absoluteFill, no_outline]}
          onPress={onClose}
        />
        <SafeArea pointerEvents="box-none">
          <AboveKeyboard in_window style={[styles.fill, styles[align]]}>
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
      <ToastLayer room={room} of_screen={of_screen} />
    </Window>
  );
}

interface EdgeSheetProps {
  /** For texts, which have use for all the room of a tablet. */
  wide?: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** What an overlay shows at the lower edge of the window. Its ground goes on below the phone's bar. */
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
  /** What its close button is called. */
  close_label: string;
  /** Stays in view below the scrolling content. */
  footer?: ReactNode;
  /** Off when the children scroll by themselves, as a list does. */
  scroll?: boolean;
  /** For a sheet with controls side by side: a phone's window has no room to spare. */
  wide?: boolean;
}

/** A card with a title and a close button, over the app. */
export function Sheet({
  open,
  title,
  onClose,
  close_label,
  footer,
  scroll = true,
  wide,
  children,
}: SheetProps) {
  const { colors } = useTokens();
  const { height } = useWindowDimensions();
  const is_low = useOnItsSide();
  const scroller = useRef<ScrollView>(null);
  const keep_in_sight = useTypedInSight(scroller);
  return (
    <Overlay open={open} onClose={onClose} animation="slide" label={title}>
      <View
        style={[
          styles.card,
          { backgroundColor: colors.surface.raised, maxHeight: is_low ? height : height * 0.85 },
          wide && styles.wide,
        ]}
      >
        <View style={[styles.header, is_low && styles.low_header, { borderColor: colors.border.subtle }]}>
          <IconButton name="close" size={24} color="primary" label={close_label} onPress={onClose} />
          <Text role="heading" numberOfLines={2} style={[styles.title, { color: colors.text.primary }]}>
            {title}
          </Text>
        </View>
        {scroll ? (
          <ScrollView
            ref={scroller}
            onLayout={keep_in_sight}
            keyboardShouldPersistTaps="handled"
            style={styles.shrink}
          >
            {children}
          </ScrollView>
        ) : (
          <View style={styles.shrink}>{children}</View>
        )}
        {footer ? <View style={[styles.footer, is_low && styles.low_footer]}>{footer}</View> : null}
      </View>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  center: { justifyContent: 'center' },
  top: { justifyContent: 'flex-start' },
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
  // Higher than any bar: the window ends before it does.
  below: { position: 'absolute', top: '100%', left: 0, right: 0, height: 100 },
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
