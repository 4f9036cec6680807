import { useMemo, useState } from 'react';
import { View } from 'react-native';
import { ForeignPage } from './foreign-page';
import { frame_height, type HtmlFrameProps, html_document, new_key, read_message } from './html-document';
import { open_external } from './links';

/** Shows HTML of records, messages and agents, in a web view that can't reach the app. */
export function HtmlFrame(props: HtmlFrameProps) {
  const { html, label, css, first_height = 0 } = props;
  const [content, set_content] = useState(first_height);
  // Build the page only for new content: each `html_document` call returns another text, which reloads the page.
  const [key] = useState(new_key);
  const page = useMemo(() => html_document(html, css, key), [html, css, key]);
  const height = frame_height(content, props);
  return (
    <View aria-label={label} style={{ width: '100%', height: height as number }}>
      <ForeignPage
        html={page}
        style={{ backgroundColor: 'transparent' }}
        // Otherwise the form around this page gets all drags on Android. A page that shows everything leaves them to it.
        nestedScrollEnabled={typeof height === 'number' && content > height}
        onMessage={({ nativeEvent }) => {
          const message = read_message(nativeEvent.data, key);
          if (!message) return;
          if ('link' in message) void open_external(message.link);
          else set_content(message.height);
        }}
      />
    </View>
  );
}
