/*
 * Draws one tile of a dashboard inside an error boundary, in a form that depends on the widget: a
 * framed view, a button that runs an action, or a notice that the tile isn't supported. For a
 * view, it works out the height from the configured height, the window and the type of the screen,
 * and then gives the screen to the component that the board passed in. Data flows down only; the
 * tiles keep no state of their own.
 */
import { observer } from 'mobx-react-lite';
import type { ComponentType } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { in_background } from '../../../core/session/requests/background';
import { type ActionWidget, type BoardWidget, ViewWidget } from '../../../core/views/board/widgets';
import { useTranslate } from '../../hooks/translate';
import { KeptAboveKeyboard } from '../../host/above-keyboard';
import {
  elevation,
  Icon,
  type IconProps,
  Paper,
  palette,
  radii,
  spacing,
  typography,
  useTokens,
  ViewErrorBoundary,
} from '../../ui';
import { Pressable } from '../../ui/pressable';
import { SelectionActionBar } from '../list/selection-action-bar';
import { fills_height, tile_height } from './rows';

/** The view host, which draws the screen of a tile. It is passed in, because the view host imports the board. */
export type TileView = ComponentType<{
  screen: Screen;
  /**
   * Set only for html screens. Others get their height from the box around them, if it has one.
   */
  height?: number;
  /**
   * Extra props for the view itself, such as `scrollEnabled` and `show_bar`.
   */
  view_props?: { [name: string]: unknown };
}>;

interface TileProps {
  widget: BoardWidget;
  ScreenView: TileView;
  /** Set on a grid: the tile is as high as its content, and only the board scrolls. */
  whole?: boolean;
}

/**
 * `screen` is a prop of its own because `Tile` has already checked that the widget has one.
 */
const ViewTile = observer(({ widget, screen, ScreenView, whole }: TileProps & { screen: Screen }) => {
  const { colors } = useTokens();
  // In a window 800 points high, a configured height of 0.5 gives 400 points, but a form gets its
  // minimum of 420. The window hook makes the tile follow a rotation.
  const height = tile_height(screen.type, widget.height, useWindowDimensions().height);
  // An html page takes the height as a minimum, so its box can grow with the content. The page
  // also gets the number itself.
  const has_page = screen.type === 'html';
  // Forms, calendars and boards have no natural height and would collapse without a fixed one, so
  // they keep it even on a grid.
  const is_whole = whole && !fills_height(screen.type);
  // For lists, the selection bar takes the place of the heading and shows the tile's name. A
  // spreadsheet screen whose view is a calendar gets the plain heading instead.
  const is_list = ['list', 'spreadsheet'].includes(screen.type) && screen.view.type !== 'calendar';
  // Spreading false or undefined adds no key. So outside a grid `scrollEnabled` is absent, not
  // undefined, and the view isn't told anything about scrolling.
  return (
    <Paper bordered elevation="low" style={styles.view}>
      {is_list ? (
        <SelectionActionBar screen={screen as SpreadsheetScreen} title={widget.name} />
      ) : widget.name ? (
        <Text
          role="heading"
          numberOfLines={1}
          style={[typography.titleSmall, styles.name, { color: colors.text.primary }]}
        >
          {widget.name}
        </Text>
      ) : null}
      <View style={has_page ? { minHeight: height } : is_whole ? undefined : { height }}>
        <KeptAboveKeyboard>
          <ScreenView
            screen={screen}
            height={has_page ? height : undefined}
            view_props={{ ...(whole && { scrollEnabled: false }), ...(is_list && { show_bar: false }) }}
          />
        </KeptAboveKeyboard>
      </View>
    </Paper>
  );
});

export const ActionWidgetTile = observer(({ widget }: { widget: ActionWidget }) => {
  const { colors } = useTokens();
  // `action` may be empty, and then a press does nothing. The colors fall back with ||, so an
  // empty string also gives the default.
  const { action, name, icon_name, icon_color, background_color, text_color } = widget;
  return (
    <Pressable
      role="button"
      aria-label={name}
      onPress={() => action && in_background(action.execute([]))}
      style={[styles.action, { backgroundColor: background_color || palette.white }]}
    >
      {icon_name ? (
        <Icon name={icon_name as IconProps['name']} size={30} color={icon_color || colors.primary} />
      ) : null}
      <Text numberOfLines={2} style={[styles.action_name, { color: text_color || palette.black }]}>
        {name}
      </Text>
    </Pressable>
  );
});

/** Shown for a tile that only a desktop can draw, or that could not be built. */
export const UnsupportedWidget = observer(({ widget }: { widget: BoardWidget }) => {
  const translate = useTranslate();
  const { connection } = widget.parent;
  // Only a view gets the offline reason. Any other tile that ends up here is called unsupported,
  // even when the connection is offline.
  const is_view = widget instanceof ViewWidget && widget.type === 'view';
  const reason =
    is_view && connection.offline_mode
      ? 'This View is not available in offline mode'
      : 'not supported on mobile';
  return (
    <View style={styles.unsupported}>
      <Text style={styles.unsupported_text}>
        {widget.name ? `${widget.name}: ` : ''}
        {translate(reason)}
      </Text>
    </View>
  );
});

/** A tile of a dashboard. An error in it doesn't affect the others. */
export const Tile = observer((props: TileProps) => {
  // An error boundary catches only what is thrown below it, so code that can fail belongs in the
  // child components and not here.
  const { widget } = props;
  // A view without a screen falls through to the notice. For actions, only the presence of the
  // `action` property is tested: if its value is empty, the button is still drawn.
  const { type, name, screen } = widget;
  return (
    <ViewErrorBoundary compact label={name || type}>
      {type === 'view' && screen ? (
        <ViewTile {...props} screen={screen} />
      ) : type === 'action' && 'action' in widget ? (
        <ActionWidgetTile widget={widget as ActionWidget} />
      ) : (
        <UnsupportedWidget widget={widget} />
      )}
    </ViewErrorBoundary>
  );
});

/**
 * Buttons and notices have a minimum height instead of a fixed one, so larger text can stretch
 * them.
 */
const styles = StyleSheet.create({
  view: { overflow: 'hidden' },
  name: { paddingHorizontal: spacing.md, paddingTop: spacing.md, paddingBottom: spacing.sm },
  action: {
    minHeight: 90,
    alignItems: 'center',
    justifyContent: 'center',
    gap: spacing.xs,
    padding: spacing.sm,
    borderRadius: radii.md,
    ...elevation.medium,
  },
  action_name: { ...typography.titleSmall, fontWeight: '700', textAlign: 'center' },
  unsupported: {
    minHeight: 96,
    alignItems: 'center',
    justifyContent: 'center',
    padding: spacing.md,
    borderWidth: 1,
    borderRadius: radii.md,
    borderColor: palette.gray300,
    backgroundColor: palette.gray50,
  },
  unsupported_text: { ...typography.bodySmall, color: palette.gray500, textAlign: 'center' },
});
