import { useMemo, useState } from 'react';
import { View } from 'react-native';
import { WebView } from 'react-native-webview';
import {
  frame_height,
  type HtmlFrameProps,
  html_document,
  is_own_page,
  new_key,
  read_message,
} from './html-document';
import { open_external } from './links';

/** Shows HTML of records, messages and agents, in a web view that can't reach the app. */
export function HtmlFrame(props: HtmlFrameProps) {
  const { html, label, css } = props;
  const [content, set_content] = useState(0);
  // Build the page only for new content: each `html_document` call returns another text, which reloads the page.
  const [key] = useState(new_key);
  const page = useMemo(() => ({ html: html_document(html, css, key) }), [html, css, key]);
  return (
    <View aria-label={label} style={{ width: '100%', height: frame_height(content, props) as number }}>
      <WebView
        source={page}
        originWhitelist={['*']}
        style={{ backgroundColor: 'transparent' }}
        allowFileAccess={false}
        incognito
        setSupportMultipleWindows={false}
        onMessage={({ nativeEvent }) => {
          const message = read_message(nativeEvent.data, key);
          if (!message) return;
          if ('link' in message) void open_external(message.link);
          else set_content(message.height);
        }}
        // Pressed links arrive as messages. Any other navigation comes from the content itself, and is refused.
        onShouldStartLoadWithRequest={({ url }) => is_own_page(url)}
      />
    </View>
  );
}
