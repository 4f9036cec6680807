import { useMemo, useState } from 'react';
import { useFrameMessages } from './frame-messages';
import { frame_height, type HtmlFrameProps, html_document, new_key, read_message } from './html-document';
import { open_external } from './links';

/** Draws HTML from records, messages and agents in a frame without the app's origin. */
export function HtmlFrame(props: HtmlFrameProps) {
  const { html, label, css } = props;
  const [content, set_content] = useState(0);
  // Each document names its script anew: made once, or every redraw would load the page again.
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
      // Another page in the same frame would be an entry in the browser's history.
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
