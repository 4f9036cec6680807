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

/** Draws HTML from records, messages and agents in a view that can't reach the app. */
export function HtmlFrame(props: HtmlFrameProps) {
  const { html, label, css } = props;
  const [content, set_content] = useState(0);
  // Each document names its script anew: made once, or every redraw would load the page again.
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
        // Links that a person presses come as messages. What else wants to lead away does so by itself.
        onShouldStartLoadWithRequest={({ url }) => is_own_page(url)}
      />
    </View>
  );
}
