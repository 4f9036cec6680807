/*
 * Puts a screen in a panel over the one below, with a close button on top and, for forms, an
 * action bar at the bottom. The heading depends on the screen: a `row` gets a summary of its
 * record, otherwise the name from `fullscreen_context` is shown, if there is one. The close button
 * and the overlay's back handler share one path, which goes through `useAfterSave` and the
 * question about unsaved work before the screen is removed.
 */
import { observer } from 'mobx-react-lite';
import type { ComponentType } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import type { Screen } from '../../core/screens/screen/screen';
import { remove_screen } from '../../core/session/open-screens/screen-group';
import { ask_before_leaving } from '../../core/session/unsaved-work';
import { useTranslate } from '../hooks/translate';
import {
  elevation,
  IconButton,
  Overlay,
  palette,
  radii,
  spacing,
  typography,
  useIsPhoneLandscape,
  useTokens,
} from '../ui';
import { FormActionBar } from './form/action-bar';
import { useAfterSave } from './form/after-save';
import { RowSummary } from './list/row-summary';
import type { OpenCamera } from './widgets/types';

interface ModalViewProps {
  screen: Screen;
  /**
   * Only handed on to `ScreenView`.
   */
  openCamera?: OpenCamera;
  /** Hides the dialog while the camera is open, which it would cover. */
  reduce?: boolean;
  /** The view host, which draws the screen. It is passed in, because the view host imports this component. */
  ScreenView: ComponentType<{ screen: Screen; openCamera?: OpenCamera }>;
}

/** Shows a screen in a dialog over the screen that has opened it. */
export const ModalView = observer(({ screen, openCamera, reduce, ScreenView }: ModalViewProps) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const { height } = useWindowDimensions();
  const after_save = useAfterSave(screen);
  const is_landscape = useIsPhoneLandscape();

  // May be undefined or empty. Then the overlay's label is the title alone, and without a `row` no
  // heading is drawn.
  const about = screen.fullscreen_context && screen.fullscreen_context.rec_name;

  // `row` wins over `about` as the heading, while `notice` is drawn below either of them.
  const { interrupts, notice, row } = screen.modal_attrs;

  // The screen's own hook, if it has one, runs before the screen is removed. Call this through
  // `request_close`, or unsaved work is dropped without a question.
  const close = () => {
    screen._on_modal_close?.();
    remove_screen(screen);
  };
  // The save that was running may have closed the dialog.
  const ask = () => screen.is_open && ask_before_leaving(screen, close);
  // Both callbacks are the same, so whichever one `go_on` calls, the question comes next.
  const request_close = () => after_save.go_on(ask, ask);

  // A form without a layout is as high as its fields. Other views scroll by themselves, and need a fixed height.
  const fits = screen.type === 'form' && !screen.use_view_layout;
  // The upper limit for each panel, and the exact height of those that don't fit their content. A
  // phone on its side is too low to spare the margin.
  const room = is_landscape ? height : height - 2 * spacing.xl;
  return (
    <Overlay
      of_screen
      interrupts={!!interrupts}
      open={!reduce}
      onBack={request_close}
      animation="slide"
      label={about ? `${screen.title}: ${about}` : screen.title}
    >
      <View style={[styles.around, is_landscape && styles.low]} pointerEvents="box-none">
        <View
          style={[
            styles.panel,
            {
              backgroundColor: colors.surface.raised,
              maxHeight: room,
            },
            fits ? undefined : { height: room },
          ]}
        >
          <IconButton
            name="arrow-drop-down"
            size={30}
            color="primary"
            label={translate('Close')}
            containerStyle={[styles.close, is_landscape && styles.beside_actions]}
            onPress={request_close}
          />
          {row ? (
            <RowSummary record={row} name={about || ''} />
          ) : about ? (
            <Text numberOfLines={2} style={[typography.title, styles.about, { color: colors.text.primary }]}>
              {about}
            </Text>
          ) : null}
          {notice ? (
            <Text role="alert" style={[typography.body, styles.notice]}>
              {notice}
            </Text>
          ) : null}
          <ScreenView screen={screen} openCamera={openCamera} />
          {screen.type === 'form' ? <FormActionBar screen={screen} /> : null}
        </View>
      </View>
    </Overlay>
  );
});

/**
 * In the style arrays the later entry wins, so `low` replaces the padding of `around`, and
 * `beside_actions` moves the centred close button to the start. The padding counts within
 * `maxWidth`: the panel is at most 780 - 2 * 10 = 760 points wide.
 */
const styles = StyleSheet.create({
  around: { width: '100%', maxWidth: 780, flexShrink: 1, padding: 10 },
  panel: { flexShrink: 1, borderRadius: radii.lg, overflow: 'hidden', ...elevation.high },
  about: { paddingHorizontal: spacing.lg, textAlign: 'center' },
  notice: {
    margin: spacing.sm,
    padding: spacing.sm,
    borderRadius: radii.sm,
    backgroundColor: palette.amber50,
    color: palette.amber700,
  },
  low: { padding: spacing.xs },
  beside_actions: { alignSelf: 'flex-start', minHeight: 52 },
  close: { alignSelf: 'center', paddingHorizontal: spacing.lg },
});
