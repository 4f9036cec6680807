/*
 * Draws icon buttons on top of one shared reset of the browser's button style. `HeaderButton`
 * tracks the pointer itself and brightens under it, while `IconButton` keeps no state and takes
 * its colours from a named scheme.
 */
import { type ButtonHTMLAttributes, type CSSProperties, type ReactNode, useState } from 'react';

/** Removes the browser's own button style. */
export const plain_button: CSSProperties = {
  border: 0,
  background: 'none',
  color: 'inherit',
  font: 'inherit',
  cursor: 'pointer',
};

/** An icon button for the browser host's header. Screen readers and the tooltip get `label`. */
export function HeaderButton({
  label,
  children,
  ...options
}: ButtonHTMLAttributes<HTMLButtonElement> & { label: string }) {
  // `options` are spread after the hover handlers but before `style`. So a caller's own pointer
  // handlers replace these, and the fixed style wins over one from the caller.
  const [hovered, set_hovered] = useState(false);
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      onPointerEnter={() => set_hovered(true)}
      onPointerLeave={() => set_hovered(false)}
      {...options}
      style={{
        ...plain_button,
        position: 'relative',
        display: 'inline-flex',
        padding: 8,
        opacity: hovered ? 1 : 0.85,
        transition: 'opacity .15s',
      }}
    >
      {children}
    </button>
  );
}

/**
 * `satisfies` checks the entries as CSS but keeps their names, so `color` of `IconButton` accepts
 * just these keys.
 */
const schemes = {
  primary: { background: 'rgb(var(--color-primary))', color: 'white' },
  secondary: { background: 'rgb(var(--color-secondary))', color: 'white' },
  transparent: { background: 'transparent', color: 'rgb(var(--color-primary))' },
  disabled: { background: 'var(--color-disabled)', color: '#6b7280' },
  warning: { background: 'transparent', color: '#b91c1c' },
} satisfies { [name: string]: CSSProperties };

export interface IconButtonProps {
  type?: 'button' | 'submit' | 'reset';
  className?: string;
  /**
   * Also ends up in the class: `primary` without a `className` gives "icon-button
   * icon-button-primary". Without a colour, the button inherits that of its surroundings.
   */
  color?: keyof typeof schemes;
  /**
   * Applied last, so it wins over the colour scheme.
   */
  style?: CSSProperties;
  onClick?: ButtonHTMLAttributes<HTMLButtonElement>['onClick'];
  children?: ReactNode;
}

/** A small icon button. The class names let a host's style sheet change its look. */
export const IconButton = ({
  type = 'button',
  className = '',
  color,
  style,
  onClick,
  children,
}: IconButtonProps) => (
  <button
    type={type}
    className={`${className} icon-button ${color ? `icon-button-${color}` : ''}`.trim()}
    onClick={onClick}
    style={{
      ...plain_button,
      display: 'inline-flex',
      padding: 6,
      borderRadius: 8,
      ...(color && schemes[color]),
      ...style,
    }}
  >
    {children}
  </button>
);
