import { useEffect, useRef, useState } from 'react';
import { editor_page, type HtmlEditorProps, receive } from './html-editor-page';

/** A rich-text editor in a frame without the app's origin. */
export function HtmlEditor(props: HtmlEditorProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [html] = useState(() => editor_page(props));
  const latest = useRef(props);
  latest.current = props;
  useEffect(() => {
    const on_message = ({ source, data }: MessageEvent) => {
      if (source === frame.current?.contentWindow) receive(data, latest.current);
    };
    addEventListener('message', on_message);
    return () => removeEventListener('message', on_message);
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
