/*
 * Shared inline styles, so that the dashboard's components agree on lines, text and buttons.
 */
import type { CSSProperties } from 'react';
import { plain_button } from '../../web-kit/buttons';

export const line = '1px solid #e5e7eb';
/**
 * `--color-primary` must hold bare color channels, as `rgb()` is put around it here.
 */
export const primary = 'rgb(var(--color-primary))';
export const muted: CSSProperties = { color: '#6b7280', fontSize: 13 };
/**
 * Shortens text only where the element's width is limited.
 */
export const cut: CSSProperties = { overflow: 'hidden', textOverflow: 'ellipsis', whiteSpace: 'nowrap' };
export const note: CSSProperties = { ...muted, padding: 16 };

export const pill: CSSProperties = {
  ...plain_button,
  padding: '6px 14px',
  border: `1px solid ${primary}`,
  borderRadius: 999,
  color: primary,
  fontSize: 14,
};
export const chosen_pill: CSSProperties = { ...pill, background: primary, color: 'white' };
