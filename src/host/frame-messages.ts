import { type RefObject, useEffect, useRef } from 'react';

/** Passes on messages from the page in this frame, and ignores those of all other windows. */
export function useFrameMessages(receive: (data: unknown) => void): RefObject<HTMLIFrameElement | null> {
  const frame = useRef<HTMLIFrameElement>(null);
  const latest = useRef(receive);
  latest.current = receive;
  useEffect(() => {
    const on_message = ({ source, data }: MessageEvent) => {
      if (source === frame.current?.contentWindow) latest.current(data);
    };
    addEventListener('message', on_message);
    return () => removeEventListener('message', on_message);
  }, []);
  return frame;
}
