/*
 * Draws the rows of the drawer menu: categories that fold, headings and entries that lead to a
 * route. The parent holds which categories are open and passes `open` down, so a press on a
 * category only reports its id. An entry goes from its menu node to a view id, then to a route and
 * a screen name, and finally to a place in the drawer's state. That place tells whether the entry
 * is active and which screen a press acts on. Entries observe the session, so their offline mark
 * follows its state.
 */
import type { DrawerContentComponentProps } from '@react-navigation/drawer';
import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { SessionContext } from '../../../core';
import { screen_name } from '../../../core/session/navigation/screen-names';
import { useTranslate } from '../../hooks/translate';
import { Icon, menu_colors, palette, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { type MenuCategory, type MenuNode, view_of } from './menu-nodes';

const deepest_indent = 32;
/**
 * Level 0 gives 8 and level 3 gives 32, which equals `deepest_indent`. Headings and entries stay
 * at 32 from there on, so deep levels don't squeeze their names.
 */
const indent = (level: number) => 8 + level * 8;

export function CategoryMenuItem({
  item,
  level,
  open,
  onClick,
}: {
  item: MenuCategory;
  level: number;
  open: boolean;
  onClick(id: MenuCategory['id']): void;
}) {
  const { colors } = useTokens();
  // The name and the arrow share this colour. A category without a text colour of its own falls
  // back to black.
  const color = item.text_color || palette.black;
  return (
    <Pressable
      role="button"
      aria-label={item.name}
      aria-expanded={open}
      onPress={() => onClick(item.id)}
      style={[
        styles.category,
        {
          backgroundColor: item.bg_color || menu_colors.category,
          borderColor: colors.border.subtle,
          marginLeft: indent(level) <= deepest_indent ? indent(level) : 0,
        },
      ]}
    >
      <Text style={[typography.body, styles.name, { color }]}>{item.name}</Text>
      <Icon name={open ? 'expand-less' : 'expand-more'} size={20} color={color} />
    </Pressable>
  );
}

/**
 * Has no press handler, as there is nothing to unfold. The indent is padding and not a margin, so
 * a background colour still starts at the left edge.
 */
export function HeadingMenuItem({ item, level }: { item: MenuCategory; level: number }) {
  return (
    <Text
      role="heading"
      style={[
        styles.heading,
        {
          color: item.text_color || menu_colors.heading,
          backgroundColor: item.bg_color,
          paddingLeft: Math.min(indent(level), deepest_indent) + spacing.sm,
        },
      ]}
    >
      {item.name}
    </Text>
  );
}

/**
 * An entry needs the drawer's `state` to find its screen and `navigation` to open it, so the menu
 * passes on all of its own props.
 */
interface ListItemProps extends DrawerContentComponentProps {
  item: MenuNode;
  level: number;
}

/** A menu entry that opens a route. Nothing is shown for a view that has no screen in the drawer. */
export const ListItem = observer(({ item, level, navigation, state }: ListItemProps) => {
  const connection = useContext(SessionContext);
  const { colors } = useTokens();
  const translate = useTranslate();
  const view_id = view_of(item);
  // The test is for null and not for a falsy value, so a view id of 0 is still looked up.
  const route = view_id == null ? undefined : connection.getRouteById(view_id);
  const name = route && screen_name(connection.routes, route);
  // Without a route, `name` is undefined and matches no screen, so the place is -1 and the next
  // line draws nothing.
  const place = state.routes.findIndex(screen => screen.name === name);
  if (!route || !name || place < 0) return null;
  const active = place === state.index;
  return (
    <Pressable
      role="button"
      aria-label={route.name}
      aria-current={active ? 'page' : undefined}
      // The phone's equivalent of `aria-current`.
      accessibilityState={{ selected: active }}
      onPress={() => {
        // Read before `navigate`, so `params` still tells what the screen showed when the user
        // pressed. An active screen without params gets the event; one with params gets only
        // `navigate`.
        const { key: target, params } = state.routes[place];
        // The view in sight may show what a link has named, such as the sales of one customer. Then it opens anew.
        navigation.navigate(name);
        // Otherwise it reads its data again.
        if (active && !params) navigation.emit({ type: 'drawerItemPress', target, canPreventDefault: true });
        // The drawer closes by itself when `navigate` switches to another screen. A press on the
        // active entry switches nothing, so the drawer must be closed here.
        if (active) navigation.closeDrawer();
      }}
      style={({ pressed }) => [
        styles.entry,
        { marginLeft: Math.min(indent(level), deepest_indent) },
        (active || pressed) && { backgroundColor: colors.lightSelected },
      ]}
    >
      <View style={[styles.tick, active && { backgroundColor: colors.primary }]} />
      <Text
        style={[
          typography.body,
          styles.name,
          { color: active ? colors.primary : colors.text.secondary, fontWeight: active ? '600' : '400' },
        ]}
      >
        {route.name}
      </Text>
      {connection.offline_mode && connection.offlineAvailable(route.id) ? (
        <View role="img" aria-label={translate('Works offline')} style={styles.mark}>
          <Icon name="offline-pin" size={18} color={colors.text.muted} />
        </View>
      ) : null}
    </Pressable>
  );
});

/**
 * The tick takes 3 + 3 + 7 = 13 of width whether it is coloured or not, so a name doesn't move
 * sideways when its entry becomes active.
 */
const styles = StyleSheet.create({
  category: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: 48,
    marginRight: spacing.sm,
    marginVertical: 2,
    paddingHorizontal: spacing.md,
    paddingVertical: spacing.sm,
    borderWidth: 1,
    borderRadius: radii.md,
  },
  name: { flex: 1 },
  heading: {
    ...typography.labelSmall,
    fontWeight: '700',
    textTransform: 'uppercase',
    letterSpacing: 0.6,
    paddingTop: spacing.lg,
    paddingBottom: spacing.xs,
    paddingRight: spacing.md,
  },
  entry: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: 44,
    marginRight: spacing.sm,
    marginVertical: 1,
    paddingRight: spacing.md,
    paddingVertical: spacing.sm,
    borderRadius: radii.md,
  },
  mark: { marginLeft: spacing.xs },
  tick: { width: 3, height: 20, borderRadius: 2, marginLeft: 3, marginRight: 7 },
});
