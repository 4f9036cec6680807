import { useFrameMessages } from './frame-messages';
import type { FramePageProps } from './frame-page-props';

/** A page in a sandboxed frame that can't reach the app. It fills its parent. */
export const FramePage = ({ page, label = 'Content', onMessage }: FramePageProps) => (
  <iframe
    ref={useFrameMessages(onMessage)}
    title={label}
    sandbox="allow-scripts"
    referrerPolicy="no-referrer"
    srcDoc={page}
    style={{ border: 0, width: '100%', height: '100%', display: 'block' }}
  />
);
