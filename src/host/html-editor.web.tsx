import { useEffect, useRef, useState } from 'react';
import { editor_page, type HtmlEditorProps, read_html } from './html-editor-page';

/** A rich-text editor in a frame without the app's origin. */
export function HtmlEditor(props: HtmlEditorProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [html] = useState(() => editor_page(props));
  const report = useRef(props.onChange);
  report.current = props.onChange;
  useEffect(() => {
    const receive = (event: MessageEvent) => {
      if (event.source !== frame.current?.contentWindow) return;
      const text = read_html(event.data);
      if (text !== undefined) report.current(text);
    };
    addEventListener('message', receive);
    return () => removeEventListener('message', receive);
  }, []);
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
