import {
  createDrawerNavigator,
  type DrawerNavigationOptions,
  type DrawerScreenProps,
} from '@react-navigation/drawer';
import { untracked } from 'mobx';
import { observer } from 'mobx-react-lite';
import { type ReactNode, useContext, useState } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { SessionContext, type ViewDefinition } from '../../../core';
import { type FixedScreen, screen_names } from '../../../core/session/navigation/screen-names';
import { AgentSessionsBell, ChatRoomsBell } from '../../chat/bells';
import { RoomsInboxScreen } from '../../chat/rooms/inbox';
import { AgentSessionsScreen } from '../../chat/sessions/screen';
import { useTranslate } from '../../hooks/translate';
import {
  IconButton,
  palette,
  SafeArea,
  spacing,
  useIsPhoneLandscape,
  useTokens,
  ViewErrorBoundary,
} from '../../ui';
import { SideBarMenu } from '../drawer/side-bar-menu';
import { NotificationBell } from '../notifications/bell';
import { NotificationsScreen } from '../notifications/screen';
import { SyncStatusView } from '../sync/sync-status-view';
import { CreateView } from '../view-host/create-view';
import type { Routes } from './navigation-provider';

const Drawer = createDrawerNavigator<Routes>();

/** In points: from this window width on, the menu is always visible beside the content. */
const wide = 1024;
const menu_width = 320;

/** In points: below this window width the title is smaller, so that most fit between the buttons. */
const narrow = 400;
const buttons_width = 48 + 3 * 44 + 12;
/** Average width of a letter, as a share of the font size. */
const letter_width = 0.54;

/** The title of a page, in two smaller lines if it is too long for one. */
function PageTitle({ children }: { children: string }) {
  const { colors } = useTokens();
  const { width, fontScale } = useWindowDimensions();
  const size = width < narrow ? 16 : 18;
  const room = width - buttons_width - (width >= wide ? menu_width : 0);
  const is_long = children.length * letter_width * size * fontScale > room;
  return (
    <Text
      role="heading"
      aria-level={1}
      numberOfLines={2}
      // Two lines of larger text would be higher than the header.
      maxFontSizeMultiplier={1.3}
      style={[
        styles.title,
        { color: colors.primary, fontSize: size },
        is_long && { fontSize: size - 3, lineHeight: size },
      ]}
    >
      {children}
    </Text>
  );
}

const fixed: {
  name: FixedScreen;
  title: string;
  Content: (props: DrawerScreenProps<Routes>) => ReactNode;
}[] = [
  { name: 'Status', title: 'Status', Content: SyncStatusView },
  { name: 'Notifications', title: 'Notifications', Content: NotificationsScreen },
  { name: 'AgentSessions', title: 'Agent sessions', Content: AgentSessionsScreen },
  { name: 'Rooms', title: 'Chat', Content: RoomsInboxScreen },
];

function useScreenOptions(): (props: DrawerScreenProps<Routes>) => DrawerNavigationOptions {
  const { colors } = useTokens();
  const { width } = useWindowDimensions();
  const translate = useTranslate();
  const permanent = width >= wide;
  const is_landscape = useIsPhoneLandscape();
  return ({ navigation }) => ({
    drawerType: permanent ? 'permanent' : 'front',
    drawerStyle: { width: Math.min(menu_width, width * 0.86), backgroundColor: palette.white },
    overlayColor: colors.surface.overlay,
    overlayAccessibilityLabel: translate('Close menu'),
    sceneStyle: { backgroundColor: palette.white },
    headerStyle: [{ backgroundColor: palette.white }, is_landscape && { height: 48 }],
    headerShadowVisible: true,
    headerTitleAlign: 'left',
    headerTitle: ({ children }) => <PageTitle>{children}</PageTitle>,
    // By default the header leaves room for only one button on each side.
    headerTitleContainerStyle: permanent
      ? undefined
      : { maxWidth: Math.max(0, width - buttons_width), marginLeft: 4 },
    headerTintColor: colors.primary,
    headerLeft: permanent
      ? () => null
      : () => (
          <IconButton
            name="menu"
            color="primary"
            label={translate('Open menu')}
            containerStyle={styles.menu}
            onPress={() => navigation.openDrawer()}
          />
        ),
    headerRight: () => (
      <View style={styles.bells}>
        <AgentSessionsBell navigation={navigation} />
        <ChatRoomsBell navigation={navigation} />
        <NotificationBell navigation={navigation} />
      </View>
    ),
  });
}

const route_screen = (route: ViewDefinition) => (props: DrawerScreenProps<Routes>) => (
  <ViewErrorBoundary label={route.name}>
    <CreateView view={route} {...props} />
  </ViewErrorBoundary>
);

/** The app after the sign-in: a screen for each route of the menu, and the fixed screens above. */
export const DrawerRoutes = observer(() => {
  const connection = useContext(SessionContext);
  const translate = useTranslate();
  const screenOptions = useScreenOptions();
  const names = screen_names(connection.routes);
  const routes = connection.routes.filter(
    (route, place, all) => all.findIndex(other => String(other.id) === String(route.id)) === place,
  );
  // Opens the view that was active when the last session ended, so that interrupted work continues. Otherwise, without
  // a network, opens a view that works offline.
  const [first] = useState(() =>
    untracked(() => {
      const group = connection.main_screen_group;
      const { offline_mode, visible_routes } = connection;
      // A form would begin a new record.
      const works =
        offline_mode &&
        visible_routes.find(({ id, type }) => type !== 'form' && connection.offlineAvailable(id));
      const view = group && group.active_screen ? group.active_screen : works;
      return view ? names.get(String(view.id)) : undefined;
    }),
  );
  return (
    <Drawer.Navigator
      initialRouteName={first}
      backBehavior="history"
      screenOptions={screenOptions}
      screenLayout={({ children }) => <SafeArea>{children}</SafeArea>}
      drawerContent={props => <SideBarMenu {...props} />}
    >
      {routes.map(route => (
        <Drawer.Screen key={route.id} name={names.get(String(route.id))!} options={{ title: route.name }}>
          {route_screen(route)}
        </Drawer.Screen>
      ))}
      {fixed.map(({ name, title, Content }) => (
        <Drawer.Screen key={name} name={name} options={{ title: translate(title) }}>
          {props => (
            <ViewErrorBoundary label={title}>
              <Content {...props} />
            </ViewErrorBoundary>
          )}
        </Drawer.Screen>
      ))}
    </Drawer.Navigator>
  );
});

const styles = StyleSheet.create({
  title: { fontWeight: '600' },
  menu: { marginHorizontal: 2 },
  bells: { flexDirection: 'row', alignItems: 'center', marginRight: spacing.xs },
});
