/** The parts of the browser host's dialogs: the modal box, buttons and the default body. */
import { observer } from 'mobx-react-lite';
import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from 'react';
import type { FieldState } from '../fields/types';
import type { DialogNotification } from '../session/notices/snacks';
import { useEscapeKey } from './escape-key';
import { Portal } from './portal';
import { frame_page } from './safe-html';

export interface ModalProps {
  open: boolean;
  /**
   * The modal then registers no Escape handler, so the key goes to the newest of the other
   * handlers, if there is one.
   */
  disableEscapeKeyDown?: boolean;
  /**
   * Called on Escape. Without it `onClose` is called, and with neither the modal doesn't listen
   * for the key.
   */
  onRequestClose?(): unknown;
  onClose?(): unknown;
  top?: string;
  left?: string;
  /**
   * The id of the page element to render into. `Portal` has a default for it, and falls back to
   * the body if the element doesn't exist.
   */
  target?: string;
  /** Draws a white card behind the children. */
  paper?: boolean;
  className?: string;
  style?: CSSProperties;
  children?: ReactNode;
}

const card: CSSProperties = {
  background: 'white',
  borderRadius: 8,
  boxShadow: '0 10px 30px rgba(0,0,0,.25)',
};

/**
 * Moves the focus into an open dialog, and back when it closes. Otherwise Enter would press the button behind it again.
 */
function useFocus(open: boolean) {
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!open) return;
    const before = document.activeElement;
    // A child may have taken the focus while it was mounted, for example by `autoFocus`. It keeps
    // it. Otherwise the box itself gets the focus, which its `tabIndex` of -1 makes possible.
    if (!box.current?.contains(before)) box.current?.focus();
    return () => {
      // When a focused element leaves the page, the focus falls to the body. If it is anywhere
      // else, the user or other code has moved it, and it must not be pulled back.
      const is_nowhere = document.activeElement === document.body;
      if (is_nowhere && before instanceof HTMLElement) before.focus();
    };
  }, [open]);
  return box;
}

/** A dialog over the page, centred on the point `left`, `top`. A click outside doesn't close it. */
export function Modal(props: ModalProps) {
  const { open, disableEscapeKeyDown, onRequestClose, onClose, target, paper, className, style } = props;
  const { top = '50%', left = '50%', children } = props;
  // Both hooks must stay above the early return, because React needs the same hooks in every
  // render. They get `open`, so a closed modal neither listens for Escape nor holds the focus.
  useEscapeKey(open && !disableEscapeKeyDown, onRequestClose ?? onClose);
  const box = useFocus(open);
  if (!open) return null;
  return (
    <Portal target={target}>
      <div
        style={{
          position: 'fixed',
          inset: 0,
          zIndex: 40,
          background: 'var(--color-modal-background, rgba(0,0,0,.45))',
        }}
      >
        <div
          ref={box}
          role="dialog"
          aria-modal
          tabIndex={-1}
          className={className}
          style={{
            position: 'fixed',
            top,
            left,
            right: 'auto',
            bottom: 'auto',
            marginRight: '-50%',
            transform: 'translate(-50%, calc(-50% + .5px))',
            zIndex: 40,
            outline: 'none',
            ...(paper && card),
            ...style,
          }}
        >
          {children}
        </div>
      </div>
    </Portal>
  );
}

const primary = 'rgb(var(--color-primary))';
const secondary = 'rgb(var(--color-secondary))';
const red = '#b91c1c';
const clear = 'transparent';

/**
 * A map with plain strings as keys, since a button's `color` can be any string. An unknown name
 * finds nothing, and spreading that adds no style. The entries with `borderColor` only tint the
 * transparent border that each button has, so buttons with and without a visible border are the
 * same size.
 */
const looks = new Map<string, CSSProperties>([
  ['primary', { background: primary, color: 'white' }],
  ['secondary', { background: secondary, color: 'white' }],
  ['disabled', { background: 'var(--color-disabled)', color: '#6b7280', cursor: 'not-allowed' }],
  ['transparent', { background: clear, color: primary }],
  ['transparent_secondary', { background: clear, color: secondary }],
  ['transparent_border', { background: clear, color: primary, borderColor: primary }],
  ['warning', { background: clear, color: red }],
  ['warning_border', { background: clear, color: red, borderColor: red }],
  ['off', { background: clear, color: '#6b7280' }],
]);

interface FormButtonProps {
  type?: 'button' | 'submit' | 'reset';
  variant?: string;
  className?: string;
  /**
   * Selects the `disabled` look, whatever `color` is, and turns off the hover effect. It doesn't
   * disable the element: `state_attrs.readonly` does that.
   */
  readonly?: boolean;
  color?: string;
  /**
   * An empty object, as `DefaultBody` passes it, means visible and enabled. `invisible` hides the
   * button by `display: none`, but a `display` in `style` would win over it, being applied later.
   */
  state_attrs: Partial<FieldState>;
  style?: CSSProperties;
  onClick?(): unknown;
  children?: ReactNode;
}

export function FormButton(props: FormButtonProps) {
  const { type = 'button', variant, className, readonly, color = 'primary', state_attrs, style } = props;
  const [hovered, set_hovered] = useState(false);
  // In a list the button is a small pill, as wide as its text. Any other variant, or none, fills
  // the width of its container.
  const shape: CSSProperties =
    variant === 'list' ? { padding: '2px 12px', borderRadius: 999 } : { padding: '8px 16px', width: '100%' };
  return (
    <button
      type={type}
      className={className}
      disabled={!!state_attrs.readonly}
      onClick={() => props.onClick?.()}
      onPointerEnter={() => set_hovered(true)}
      onPointerLeave={() => set_hovered(false)}
      style={{
        border: '1px solid transparent',
        borderRadius: 8,
        cursor: 'pointer',
        ...shape,
        ...looks.get(readonly ? 'disabled' : color),
        ...(hovered && color === 'off' && !readonly && { color: primary }),
        display: state_attrs.invisible ? 'none' : undefined,
        ...style,
      }}
    >
      {props.children}
    </button>
  );
}

/**
 * Shows HTML from the server in a sandboxed frame without scripts. `allow-same-origin` lets this page measure the
 * content's height.
 */
function Markup({ html }: { html: string }) {
  // The frame has no height until its document has loaded. Then it gets that of the body, so a
  // message 120 pixels high goes from 0 to 120 and needs no scroll bar. The body's `flow-root` in
  // `frame_page` makes the margins of the content count. A new `html` loads the frame again, and
  // so is measured again.
  const [height, set_height] = useState(0);
  return (
    <iframe
      title="Message"
      sandbox="allow-same-origin allow-popups allow-popups-to-escape-sandbox"
      srcDoc={frame_page(html)}
      onLoad={({ currentTarget }) => set_height(currentTarget.contentDocument?.body.offsetHeight ?? 0)}
      style={{ border: 0, width: '100%', height }}
    />
  );
}

/** The message of a queued dialog and its buttons. */
export const DefaultBody = observer(({ dialog }: { dialog: DialogNotification }) => (
  <>
    {dialog.html ? (
      <Markup html={dialog.message} />
    ) : (
      <div style={{ textAlign: 'center', whiteSpace: 'pre-line' }}>{dialog.message}</div>
    )}
    <div style={{ display: 'flex', gap: 8, marginTop: 16 }}>
      {dialog.actions.map(({ name, color, callback }, place) => (
        <FormButton
          key={place}
          color={color}
          state_attrs={{}}
          style={{ flex: 1, fontSize: '0.75rem' }}
          onClick={() =>
            dialog.callbackWrapper(callback).catch(error => console.error('A dialog action failed', error))
          }
        >
          {name}
        </FormButton>
      ))}
    </div>
  </>
));
