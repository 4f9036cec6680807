/*
 * Builds the whole app around one `ServerChoice`, whose stage decides what shows: nothing, the
 * address form, the connection attempt or the connected app. `App` creates and starts it, `Stage`
 * follows it, and `ConnectedApp` holds the session with its navigation, theme and bridges. Touches
 * and keys are noted at the outermost view, so this works in every stage.
 */
import { createNavigationContainerRef } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { memo, useEffect, useMemo, useState } from 'react';
import { type GestureResponderEvent, StyleSheet } from 'react-native';
import { GestureHandlerRootView } from 'react-native-gesture-handler';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { AppRoot } from '../../core';
import { default_theme } from '../../core/session/theme/theme';
import { KeyboardWatch } from '../host/above-keyboard';
import { AlertLayer } from '../host/alerts';
import { note_typing, note_user } from '../host/app-state';
import { on_typing } from '../host/keys';
import { hide_splash } from '../host/splash';
import { ThemeValuesContext, ToastLayer } from '../ui';
import { note_key } from '../ui/interruption';
import { note_touch } from '../ui/second-press';
import { finish_typed_edit } from '../ui/typed-edit';
import { widgets } from '../views/widgets';
import { CustomContextMenu } from '../views/widgets/context-menu';
import { AttachmentCaptureBridge } from './capture/attachment';
import { NoteCaptureBridge } from './capture/note';
import { ConnectionWrapper } from './connection-wrapper';
import { ErrorBoundary } from './error-boundary';
import { MobileNavigationProvider, type Routes } from './router/navigation-provider';
import { Router } from './router/router';
import { ServerChoice } from './server/choice';
import { MobileConnectingScreen } from './server/connecting';
import { MobileServerContext } from './server/context';
import { MobileServerUrlSetup } from './server/url-setup';
import { loadAdapter } from './sync/load-adapter';
import { ThemeTokens } from './theme-tokens';

/**
 * Everything that lives as long as the connection to one server. Its properties must stay the same for that time: a
 * redraw here would close the session's screens, and lose the edits in them.
 */
const ConnectedApp = memo(({ origin, choice }: { origin: string; choice: ServerChoice }) => {
  const connection_info = useMemo(() => ({ api_path: `${origin}/app/v1` }), [origin]);
  const server = useMemo(() => ({ changeServer: choice.change_server }), [choice]);
  // The initializer runs once per mounted session. The provider and the router must get this same
  // ref, or calls made through one would not reach the screens of the other.
  const [navigation] = useState(() => createNavigationContainerRef<Routes>());
  return (
    <MobileServerContext.Provider value={server}>
      <AppRoot
        use_default_theme
        load_db_adapter={loadAdapter}
        widgets_registry={widgets}
        connection_info={connection_info}
      >
        <MobileNavigationProvider navigationRef={navigation}>
          <ThemeTokens>
            <ConnectionWrapper>
              <Router navigationRef={navigation} />
            </ConnectionWrapper>
            <CustomContextMenu />
            <AttachmentCaptureBridge />
            <NoteCaptureBridge />
            <ToastLayer />
          </ThemeTokens>
        </MobileNavigationProvider>
      </AppRoot>
    </MobileServerContext.Provider>
  );
});

/**
 * As an observer, this draws again when an observable property of `choice` that it has read
 * changes. `App` itself needs no redraw for that.
 */
const Stage = observer(({ choice }: { choice: ServerChoice }) => {
  const { stage, origin } = choice;
  // Draws nothing until the start has settled on a stage. `App` hides the splash screen when
  // `start()` ends.
  if (stage === 'booting') return null;
  if (stage === 'set-up')
    return <MobileServerUrlSetup onConnect={choice.connect} initialUrl={choice.previous_origin} />;
  if (stage === 'connecting')
    return (
      <MobileConnectingScreen
        url={origin}
        error={choice.probe_error}
        onRetry={choice.probe}
        onChangeServer={choice.change_server}
      />
    );
  // The origin as key makes React discard the old session with all its state when the server
  // changes, and mount a new one. Without it, the navigation ref kept in state would carry over to
  // the next server.
  return <ConnectedApp key={origin} origin={origin} choice={choice} />;
});

/**
 * Touches bubble up to the root view, so this also runs for those that a button or a list deeper
 * down handles.
 */
function begin_touch(event: GestureResponderEvent) {
  note_touch(event);
  finish_typed_edit();
}

function press_key() {
  note_key();
  note_typing();
}

/**
 * Mounted once for the app's lifetime. `AlertLayer` lies beside `Stage` and not in it, so alerts
 * can also show before a server is connected, and they outlast a change of stage. `ToastLayer`
 * belongs to the session and goes with it.
 */
export function App() {
  // The function form matters: `new ServerChoice()` as a plain argument would build another one on
  // each redraw, only to throw it away.
  const [choice] = useState(() => new ServerChoice());
  useEffect(() => {
    // `finally` hides the splash screen after a failed start too, or the user would be stuck
    // behind it.
    void choice.start().finally(hide_splash);
  }, [choice]);
  return (
    <GestureHandlerRootView
      style={styles.fill}
      onTouchStart={begin_touch}
      onTouchEnd={note_user}
      // Phones report this when a touch begins to scroll.
      onTouchCancel={note_user}
      {...on_typing(press_key)}
    >
      <SafeAreaProvider>
        <ErrorBoundary>
          <ThemeValuesContext.Provider value={default_theme}>
            <KeyboardWatch>
              <Stage choice={choice} />
              <AlertLayer />
            </KeyboardWatch>
          </ThemeValuesContext.Provider>
        </ErrorBoundary>
      </SafeAreaProvider>
    </GestureHandlerRootView>
  );
}

/**
 * The root view has to fill the window, or touches outside its content would miss the handlers
 * above.
 */
const styles = StyleSheet.create({ fill: { flex: 1 } });
