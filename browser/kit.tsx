/*
 * Supplies the panels, buttons and failure notices that the other views share, and the text of a
 * field's value. `Button` sets defaults for the core's `FormButton`, `Failure` adds a retry button
 * to a message, and `Failed` makes such a message from an error. `DropDown` alone keeps state, as
 * it must measure its anchor.
 */
import { type ComponentProps, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { Field } from '../core/fields/field/field';
import type { Record } from '../core/records/record/record';
import { FormButton, useEscapeKey, type WebComponents } from '../core/web';

export const Paper: WebComponents['Paper'] = ({ shadowClass = '', children }) => (
  <div className={`paper ${shadowClass}`}>{children}</div>
);

/** A panel below its anchor, moved to stay inside a narrow window. */
export const DropDown: WebComponents['DropDown'] = ({
  anchor,
  open,
  modifiers: { width, left },
  closeOnClickOutside,
  onClose,
  children,
}) => {
  const [shift, set_shift] = useState(left);
  // Holds the newest `onClose`, so the listener below needn't be replaced when the parent passes a
  // new function on each draw.
  const close = useRef(onClose);
  close.current = onClose;
  useEscapeKey(open, () => onClose());
  // A layout effect runs before the browser paints, so the panel doesn't visibly jump.
  useLayoutEffect(() => {
    if (!open || !anchor.current) return;
    const from = anchor.current.getBoundingClientRect().left;
    // In a window of 400, a panel of 300 whose anchor starts at 200 gets a shift of -108 and spans
    // 92 to 392. If both margins can't be kept, the left one wins, as `Math.max` comes last.
    set_shift(Math.max(8 - from, Math.min(left, window.innerWidth - width - 8 - from)));
  }, [open, anchor, width, left]);
  useEffect(() => {
    if (!open || !closeOnClickOutside) return;
    const pressed = ({ target }: Event) => {
      // A press on the anchor is left to the anchor, which may itself close or reopen the panel.
      if (!anchor.current?.contains(target as Node)) close.current();
    };
    document.addEventListener('pointerdown', pressed);
    return () => document.removeEventListener('pointerdown', pressed);
  }, [open, closeOnClickOutside, anchor]);
  if (!open) return null;
  return (
    <div
      style={{
        position: 'absolute',
        top: '100%',
        left: shift,
        zIndex: 30,
        width: `min(${width}px, calc(100vw - 16px))`,
      }}
    >
      {children}
    </div>
  );
};

type ButtonProps = Partial<ComponentProps<typeof FormButton>> & { children: ReactNode };

/**
 * The caller can replace the variant and colour, but `disabled` alone decides the read-only state,
 * as it comes after the spread.
 */
export const Button = ({ disabled, ...props }: ButtonProps & { disabled?: boolean }) => (
  <FormButton
    variant="list"
    color="transparent_border"
    {...props}
    readonly={disabled}
    state_attrs={{ readonly: !!disabled }}
    style={{ padding: '6px 14px', whiteSpace: 'nowrap', ...props.style }}
  />
);

export const Failure = ({ text, again }: { text: string; again(): unknown }) => (
  <div role="alert" className="quiet">
    <p>{text}</p>
    <Button onClick={again}>Try again</Button>
  </div>
);

export const text_of = (field: Field, record: Record): string => {
  // A boolean without a value reads "No", not an empty text.
  if (field.type === 'boolean') return field.get_value(record) ? 'Yes' : 'No';
  return field.get_string_value(record) ?? '';
};

/** Replaces a view whose component throws. */
export const Failed = (error: unknown, again: () => void) => (
  <Failure text={`This view has failed: ${(error as Error)?.message || error}`} again={again} />
);
