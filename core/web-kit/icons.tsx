/*
 * Draws icons as inline SVG in the current text colour, so they follow the button or text around
 * them. The outlined ones share a frame and supply just a path, while the chevron is filled and
 * has its own. Screen readers skip them all, so the control around an icon needs a label.
 */
import type { SVGProps } from 'react';

type Options = SVGProps<SVGSVGElement>;

/**
 * A caller's `options` can change the size or stroke, but not `aria-hidden`, which comes after
 * them.
 */
const Outline = ({ path, ...options }: Options & { path: string }) => (
  <svg
    width={24}
    height={24}
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth={1.5}
    strokeLinecap="round"
    strokeLinejoin="round"
    {...options}
    aria-hidden="true"
  >
    <path d={path} />
  </svg>
);

export const BellIcon = (options: Options) => (
  <Outline path="M6 16V11a6 6 0 0 1 12 0v5l1.5 2h-15zM10 21h4M12 3v2" {...options} />
);
/** A speech bubble. */
export const ChatIcon = (options: Options) => (
  <Outline
    path="M5 4h14a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2h-7l-5 4v-4H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2zM8 10.5v.01M12 10.5v.01M16 10.5v.01"
    {...options}
  />
);
/** Three people. */
export const RoomsIcon = (options: Options) => (
  <Outline
    path="M12 11a3 3 0 1 0 0-6a3 3 0 0 0 0 6M6.5 19a5.5 5.5 0 0 1 11 0zM5 11.5a2 2 0 1 0 0-4M2 17a4 4 0 0 1 3-3.5M19 11.5a2 2 0 1 1 0-4M22 17a4 4 0 0 0-3-3.5"
    {...options}
  />
);

/**
 * Points right, and turns a quarter clockwise to point down when `expanded`.
 */
export const ChevronIcon = ({ expanded, className }: { expanded?: boolean; className?: string }) => (
  <svg
    width={20}
    height={20}
    viewBox="0 0 20 20"
    fill="currentColor"
    aria-hidden="true"
    className={className}
    style={{ flexShrink: 0, transform: expanded ? 'rotate(90deg)' : undefined, transition: 'transform .15s' }}
  >
    <path d="M7.2 4.6a1 1 0 0 1 1.4 0l4.7 4.7a1 1 0 0 1 0 1.4l-4.7 4.7a1 1 0 1 1-1.4-1.4L11.2 10L7.2 6a1 1 0 0 1 0-1.4z" />
  </svg>
);
