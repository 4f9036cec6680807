import { useMemo, useState } from 'react';
import { useFrameMessages } from './frame-messages';
import { frame_height, type HtmlFrameProps, html_document, new_key, read_message } from './html-document';
import { open_external } from './links';

/** Shows HTML of records, messages and agents, in a sandboxed frame that can't reach the app. */
export function HtmlFrame(props: HtmlFrameProps) {
  const { html, label, css, first_height = 0 } = props;
  const [content, set_content] = useState(first_height);
  // Build the page only for new content: each `html_document` call returns another text, which reloads the page.
  const [key] = useState(new_key);
  const page = useMemo(() => html_document(html, css, key), [html, css, key]);
  const frame = useFrameMessages(data => {
    const message = read_message(data, key);
    if (!message) return;
    if ('link' in message) void open_external(message.link);
    else set_content(message.height);
  });
  return (
    <iframe
      // A new frame for each page: loading another page in the same frame would add an entry to the browser's history.
      key={page}
      ref={frame}
      title={label ?? 'Content'}
      sandbox="allow-scripts"
      referrerPolicy="no-referrer"
      srcDoc={page}
      style={{ border: 0, width: '100%', height: frame_height(content, props), display: 'block' }}
    />
  );
}
