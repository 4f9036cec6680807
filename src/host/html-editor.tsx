/*
 * Shows the editor's page in a web view, passes its messages to `receive`, and builds the page
 * again from the latest text on a restart.
 */
import { useRef, useState } from 'react';
import { ForeignPage } from './foreign-page';
import { new_key } from './html-document';
import { editor_page, type HtmlEditorProps, receive } from './html-editor-page';

/** A rich-text editor, in a web view that can't reach the app. */
export function HtmlEditor(props: HtmlEditorProps) {
  const [key] = useState(new_key);
  const [page, set_page] = useState(() => editor_page(props, key));
  // The last text that the page reported. Without it, a restart would bring back the initial HTML
  // and lose the user's changes.
  const written = useRef(props.html);
  const onChange = (html: string) => {
    written.current = html;
    props.onChange(html);
  };
  return (
    <ForeignPage
      html={page}
      onRestart={() => set_page(editor_page({ ...props, html: written.current }, key))}
      style={{ flex: 1 }}
      hideKeyboardAccessoryView
      keyboardDisplayRequiresUserAction={false}
      onMessage={({ nativeEvent }) => receive(nativeEvent.data, key, { ...props, onChange })}
    />
  );
}
