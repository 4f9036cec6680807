/**
 * Gives types to stylesheet imports and to React's root renderer.
 */
declare module '*.css';
declare module 'react-dom/client' {
  import type { ReactNode } from 'react';
  export function createRoot(container: Element): { render(children: ReactNode): void };
}
