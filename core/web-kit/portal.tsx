import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';

/** Renders its children into the page element with the id `target`. */
export function Portal({ target = 'portal_root', children }: { target?: string; children?: ReactNode }) {
  // A host page may lack that element. Dialogs and snacks must show all the same.
  return createPortal(children, document.getElementById(target) ?? document.body);
}
