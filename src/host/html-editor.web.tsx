/*
 * Shows the editor's page in a frame and hands the messages from that frame to `receive`.
 */
import { useState } from 'react';
import { useFrameMessages } from './frame-messages';
import { new_key } from './html-document';
import { editor_page, type HtmlEditorProps, receive } from './html-editor-page';

/** A rich-text editor, in a sandboxed frame that can't reach the app. */
export function HtmlEditor(props: HtmlEditorProps) {
  const [key] = useState(new_key);
  // Built once: a new text on a later render would reload the frame, and with it lose the cursor.
  const [html] = useState(() => editor_page(props, key));
  const frame = useFrameMessages(data => receive(data, key, props));
  return (
    <iframe
      ref={frame}
      title={props.label}
      sandbox="allow-scripts"
      referrerPolicy="no-referrer"
      srcDoc={html}
      style={{ border: 0, width: '100%', flex: 1, display: 'block' }}
    />
  );
}
