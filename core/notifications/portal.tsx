import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';

/** Draws its children into an element of the page, outside of what surrounds them. */
export function Portal({ target = 'portal_root', children }: { target?: string; children?: ReactNode }) {
  // A page without that element still has to show what was said.
  return createPortal(children, document.getElementById(target) ?? document.body);
}
