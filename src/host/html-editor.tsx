import { useState } from 'react';
import { WebView } from 'react-native-webview';
import { editor_page, type HtmlEditorProps, read_html } from './html-editor-page';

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
      onMessage={({ nativeEvent }) => {
        const text = read_html(nativeEvent.data);
        if (text !== undefined) props.onChange(text);
      }}
      // Nothing in a text that is being edited leads anywhere.
      onShouldStartLoadWithRequest={({ url }) => /^(about|data):/.test(url)}
    />
  );
}
