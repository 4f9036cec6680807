/*
 * Draws the drawer's content: a logo, the menu tree of the session, and a foot with the connection
 * status and signing out. The tree is drawn by a recursive function that picks a heading, a
 * foldable category or an entry for each node, and goes below a category only while its id is in
 * the `expanded` state. A drawer that slides over the page also takes the focus when it opens and
 * gives it back when it closes. A permanent one stands beside the page, so it neither takes the
 * focus nor becomes inert.
 */
import { type DrawerContentComponentProps, useDrawerStatus } from '@react-navigation/drawer';
import { observer } from 'mobx-react-lite';
import { Fragment, type ReactNode, useContext, useEffect, useRef, useState } from 'react';
import { Image, StyleSheet, Text, View } from 'react-native';
import { SessionContext, ThemeContext } from '../../../core';
import { sign_out } from '../../../core/session/unsaved-work';
import { useTranslate } from '../../hooks/translate';
import { on_back } from '../../host/back';
import { focus_within, remember_focus } from '../../host/keys';
import {
  palette,
  SafeArea,
  ScrollView,
  spacing,
  typography,
  useNoToastsOver,
  useOpenWindow,
  useTokens,
} from '../../ui';
import { Pressable } from '../../ui/pressable';
import { note_foreign_press } from '../../ui/second-press';
import { CategoryMenuItem, HeadingMenuItem, ListItem } from './items';
import { is_category, isHeading, type MenuCategory, type MenuNode } from './menu-nodes';

/** The server's menu, the connection status and the button to sign out. */
export const SideBarMenu = observer((props: DrawerContentComponentProps) => {
  const connection = useContext(SessionContext);
  const theme = useContext(ThemeContext);
  const { colors } = useTokens();
  const translate = useTranslate();
  // Holds ids and not places in the tree, so the same categories stay open when the server's menu
  // changes around them.
  const [expanded, set_expanded] = useState<readonly MenuCategory['id'][]>([]);

  const { routes, index } = props.state;
  // The drawer type is an option of each screen, so it is read from the screen in sight.
  const stands_open = props.descriptors[routes[index].key].options.drawerType === 'permanent';
  const entries = useRef<View>(null);

  const is_open = useDrawerStatus() === 'open';
  // This hook and the next get true only while the menu lies over the page, which a permanent
  // drawer never does.
  useOpenWindow(is_open && !stands_open);
  const clear = useNoToastsOver(is_open && !stands_open);
  useEffect(() => {
    // The menu may have closed by a tap on its backdrop. A quick second tap must not open the record below.
    if (!is_open) return note_foreign_press();
    // Must come before `focus_within`, which moves the focus away from the element that is to get
    // it back.
    const give_focus_back = remember_focus();
    // The menu is still sliding in. Without `preventScroll` a browser would scroll the page to it.
    if (!stands_open) focus_within(entries.current, 'button', { preventScroll: true });
    // The newest handler comes first, so the back key closes the menu before it affects the page.
    const stop = on_back(() => {
      props.navigation.closeDrawer();
      return true;
    });
    // When the menu closes, React runs this cleanup before the effect runs again. The back handler
    // is gone and the focus is returned by the time `note_foreign_press` is called.
    return () => {
      stop();
      give_focus_back();
    };
  }, [is_open]);

  // With [3, 5] open, a press on 3 leaves [5], and a press on 7 gives [3, 5, 7]. Closing a
  // category keeps the ids of those inside it, so they are still open when it is opened again.
  const toggle = (id: MenuCategory['id']) =>
    set_expanded(ids => (ids.includes(id) ? ids.filter(other => other !== id) : [...ids, id]));

  // `place` is the index among the siblings and serves as the key of an entry. Categories put a
  // "c" before their id, so that a category with id 2 can't clash with the entry at place 2.
  function draw(node: MenuNode, level: number, place: number): ReactNode {
    if (is_category(node)) {
      if (isHeading(node)) return <HeadingMenuItem key={`c${node.id}`} item={node} level={level} />;
      const open = expanded.includes(node.id);
      return (
        <Fragment key={`c${node.id}`}>
          <CategoryMenuItem item={node} level={level} open={open} onClick={toggle} />
          {open ? node.childs?.map((child, i) => draw(child, level + 1, i)) : null}
        </Fragment>
      );
    }
    // These nodes draw nothing, but they do keep the category above them from being a heading, so
    // it can still be opened.
    if (node === null || (typeof node === 'object' && node.type === 'child_records')) return null;
    // The entry may still draw nothing, if its view has no screen in the drawer.
    return <ListItem key={place} {...props} item={node} level={level} />;
  }

  // The status row leads to its screen only when there is a `db_handler`. Otherwise a press on it
  // does nothing.
  const { offline_mode, db_handler } = connection;
  return (
    // A closed menu is only out of sight: without `inert` the Tab key would still move through it.
    <SafeArea beside {...{ inert: !is_open && !stands_open }}>
      <View style={[styles.header, { borderColor: colors.border.subtle }]}>
        {theme.logo ? (
          <Image source={{ uri: theme.logo }} style={styles.logo} resizeMode="contain" aria-hidden />
        ) : null}
      </View>
      <View {...clear} style={styles.entries}>
        <ScrollView contentContainerStyle={styles.content}>
          <View ref={entries} role="navigation" aria-label={translate('Menu')}>
            {(connection.menu_tree as MenuNode[]).map((node, i) => draw(node, 0, i))}
          </View>
          <View style={[styles.foot, { borderColor: colors.border.subtle }]}>
            <Pressable
              role="button"
              style={styles.row}
              onPress={() => db_handler && props.navigation.navigate('Status')}
            >
              <Text style={[styles.strong, { color: offline_mode ? palette.red700 : palette.green700 }]}>
                {offline_mode ? '  OFFLINE' : '  ONLINE'}
              </Text>
            </Pressable>
            <Pressable role="button" style={styles.row} onPress={() => sign_out(connection)}>
              <Text style={[styles.strong, { color: colors.text.muted }]}>{translate('Cerrar sesión')}</Text>
            </Pressable>
          </View>
        </ScrollView>
      </View>
    </SafeArea>
  );
});

/**
 * The content grows to at least the height of the scroll view, and the automatic margin pushes the
 * foot to its end. With a long menu the foot follows the last entry and scrolls along.
 */
const styles = StyleSheet.create({
  header: { height: 84, maxHeight: '25%', padding: 10, borderBottomWidth: 1 },
  logo: { flex: 1, maxWidth: 187, width: '100%', alignSelf: 'center' },
  entries: { flex: 1 },
  content: { flexGrow: 1, paddingVertical: spacing.sm },
  foot: { marginTop: 'auto', paddingTop: spacing.sm, borderTopWidth: 1 },
  row: { minHeight: 44, alignItems: 'center', justifyContent: 'center' },
  strong: { ...typography.body, fontWeight: '700' },
});
