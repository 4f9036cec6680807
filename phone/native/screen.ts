// What the user of a phone sees, hears and reaches of its native views.
import type { NativeView } from './views.ts';

export const is_overlay = ({ name }: NativeView) => name === 'RNSFullWindowOverlay';
/** Lies over the whole app: only the newest of them can be touched. */
const is_window = (view: NativeView) => is_overlay(view) || view.name === 'RCTModalHostView';
export const is_input = ({ name }: NativeView) => /TextInput/.test(name);

/** Beside the screen, as a menu that has slid out. */
function is_outside(transform: unknown) {
  if (!Array.isArray(transform)) return false;
  return transform.some(({ translateX = 0 }) => typeof translateX === 'number' && translateX < -300);
}

/** Takes no room, as a screen in the background. */
export const is_away = ({ props }: NativeView) => props.display === 'none' || props.activityState === 0;

const is_hidden = (view: NativeView) =>
  is_away(view) || view.props.opacity === 0 || is_outside(view.props.transform);

/** The children that can be seen. A stack of screens shows the last one. */
function shown({ name, children }: NativeView) {
  const seen = children.filter(each => !is_hidden(each));
  return name === 'RNSScreenStack' ? seen.slice(-1) : seen;
}

export type Path = NativeView[];

/** Each visible view with its ancestors, from the outermost on. */
export function* paths(views: NativeView[], above: Path = []): Generator<Path> {
  for (const view of views) {
    if (is_hidden(view)) continue;
    const path = [...above, view];
    yield path;
    yield* paths(shown(view), path);
  }
}

/** The views in the window that lies above the others. */
export function reachable(views: NativeView[]): Path[] {
  const all = [...paths(views)];
  const top = all.findLast(path => is_window(path.at(-1)!) && text_of(path.at(-1)!));
  return top ? all.filter(path => path.includes(top.at(-1)!)) : all;
}

/** Icons are letters of a font. Screen readers must not say them. */
const is_silent = ({ props }: NativeView) =>
  props.accessibilityElementsHidden === true || props.importantForAccessibility === 'no-hide-descendants';

export const text_of = (view: NativeView): string =>
  view.name === 'RCTRawText'
    ? String(view.props.text ?? '')
    : shown(view)
        .filter(each => !is_silent(each))
        .map(text_of)
        .join('');

export const has_name = (view: NativeView): boolean =>
  view.name === 'RCTText' || is_input(view) || !!(view.props.accessibilityLabel ?? view.props.accessible);

/** What a screen reader says of a view. */
export const name_of = (view: NativeView): string =>
  String(view.props.accessibilityLabel ?? (is_input(view) ? (view.props.placeholder ?? '') : text_of(view)));

/** The lines of the screen, for messages. */
export function describe(views: NativeView[]): string {
  const texts = reachable(views)
    .map(path => path.at(-1)!)
    .filter(has_name)
    .map(view => `${view.name.replace(/^RCT/, '')}: ${name_of(view)}`);
  return [...new Set(texts)].join('\n');
}
