import { useState } from 'react';
import { WebView } from 'react-native-webview';
import { is_own_page, new_key } from './html-document';
import { editor_page, type HtmlEditorProps, receive } from './html-editor-page';

/** A rich-text editor, in a web view that can't reach the app. */
export function HtmlEditor(props: HtmlEditorProps) {
  const [key] = useState(new_key);
  const [html] = useState(() => editor_page(props, key));
  return (
    <WebView
      source={{ html }}
      originWhitelist={['*']}
      style={{ flex: 1 }}
      allowFileAccess={false}
      incognito
      hideKeyboardAccessoryView
      keyboardDisplayRequiresUserAction={false}
      onMessage={({ nativeEvent }) => receive(nativeEvent.data, key, props)}
      // Links in the edited text don't navigate.
      onShouldStartLoadWithRequest={({ url }) => is_own_page(url)}
    />
  );
}
