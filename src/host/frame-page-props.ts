export interface FramePageProps {
  /** The whole page, as `html_document` builds it. */
  page: string;
  /** The frame's name for screen readers. */
  label?: string;
  /** Whether the page is higher than its frame. */
  scrolls: boolean;
  onMessage(data: unknown): void;
}
