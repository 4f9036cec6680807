import { useState } from 'react';
import { WebView } from 'react-native-webview';
import { editor_page, type HtmlEditorProps, receive } from './html-editor-page';

/** A rich-text editor in a view that can't reach the app. */
export function HtmlEditor(props: HtmlEditorProps) {
  const [html] = useState(() => editor_page(props));
  return (
    <WebView
      source={{ html }}
      originWhitelist={['*']}
      style={{ flex: 1 }}
      allowFileAccess={false}
      incognito
      hideKeyboardAccessoryView
      keyboardDisplayRequiresUserAction={false}
      onMessage={({ nativeEvent }) => receive(nativeEvent.data, props)}
      // Nothing in a text that is being edited leads anywhere.
      onShouldStartLoadWithRequest={({ url }) => /^(about|data):/.test(url)}
    />
  );
}
