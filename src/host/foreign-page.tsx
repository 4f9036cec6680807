import { useState } from 'react';
import { Platform } from 'react-native';
import { WebView, type WebViewProps } from 'react-native-webview';
import { is_own_page } from './html-document';

/** A page that crashes by itself must not start for ever. */
const most_starts = 10;

interface ForeignPageProps extends WebViewProps {
  html: string;
  /** Called before the page is loaded again, because the system had ended it to save memory. */
  onRestart?(): void;
}

/** A web view for HTML from outside. The page can't reach the app, its files or its cookies. */
export function ForeignPage({ html, onRestart, ...props }: ForeignPageProps) {
  const [starts, set_starts] = useState(0);
  const restart = () => {
    if (starts === most_starts) return;
    onRestart?.();
    set_starts(starts + 1);
  };
  return (
    <WebView
      // An ended page stays blank, and its web view has no address to reload. So take a new web view.
      key={starts}
      onContentProcessDidTerminate={restart}
      onRenderProcessGone={restart}
      source={{ html }}
      originWhitelist={['*']}
      allowFileAccess={false}
      setSupportMultipleWindows={false}
      // On Android, `incognito` deletes all cookies of the app. The next four properties do the rest of its work there.
      incognito={Platform.OS === 'ios'}
      thirdPartyCookiesEnabled={false}
      domStorageEnabled={false}
      cacheEnabled={false}
      saveFormDataDisabled
      // Pressed links arrive as messages. Any other navigation comes from the content itself, and is refused.
      onShouldStartLoadWithRequest={({ url }) => is_own_page(url)}
      {...props}
    />
  );
}
