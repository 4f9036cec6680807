import { useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { FramePage } from './frame-page';
import { frame_height, type HtmlFrameProps, html_document, new_key, read_message } from './html-document';
import { open_external } from './links';

/** Shows HTML of records, messages and agents, in a frame that can't reach the app. */
export function HtmlFrame(props: HtmlFrameProps) {
  const { html, label, css, first_height = 0 } = props;
  // Build the page only for new content: each `html_document` call returns another text, which reloads the page.
  const [key] = useState(new_key);
  const page = useMemo(() => html_document(html, css, key), [html, css, key]);
  // A new frame is white until its page is laid out. So the former page stays in sight until the new one has a height.
  const [shown, set_shown] = useState({ page, content: first_height });
  const height = frame_height(shown.content, props);
  const pages = shown.page === page ? [page] : [shown.page, page];
  return (
    <View style={{ width: '100%', height: height as number }}>
      {pages.map((each, place) => (
        // A new frame for each page: one that gets a second page while it loads may stay blank, and in a browser, it
        // would add an entry to the history.
        <View
          key={each}
          aria-hidden={place > 0}
          style={[StyleSheet.absoluteFill, place > 0 && styles.loading]}
        >
          <FramePage
            page={each}
            label={place > 0 ? undefined : label}
            scrolls={typeof height === 'number' && shown.content > height}
            onMessage={data => {
              const message = read_message(data, key);
              if (!message) return;
              if ('link' in message) void open_external(message.link);
              else set_shown({ page: each, content: message.height });
            }}
          />
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({ loading: { opacity: 0, pointerEvents: 'none' } });
