/** Turns the utility class names that the server attaches to labels and rows into styles. */
import type { TextStyle } from 'react-native';
import { palette, radii } from './tokens';

const font_sizes: { [name: string]: [size: number, line: number] } = {
  xs: [12, 16],
  sm: [14, 20],
  base: [16, 24],
  lg: [18, 28],
  xl: [20, 28],
  '2xl': [24, 32],
};

const weights: { [name: string]: TextStyle['fontWeight'] } = {
  light: '300',
  normal: '400',
  medium: '500',
  semibold: '600',
  bold: '700',
};

/**
 * Looked up before any pattern is tried, so "text-center" is an alignment here and is never taken
 * for a size or colour.
 */
const fixed = new Map<string, TextStyle>([
  ['w-full', { width: '100%' }],
  ['h-full', { height: '100%' }],
  ['flex-1', { flex: 1 }],
  ['flex-row', { flexDirection: 'row' }],
  ['flex-col', { flexDirection: 'column' }],
  ['items-center', { alignItems: 'center' }],
  ['justify-center', { justifyContent: 'center' }],
  ['justify-between', { justifyContent: 'space-between' }],
  ['text-center', { textAlign: 'center' }],
  ['text-right', { textAlign: 'right' }],
  ['text-left', { textAlign: 'left' }],
  ['italic', { fontStyle: 'italic' }],
  ['underline', { textDecorationLine: 'underline' }],
  ['line-through', { textDecorationLine: 'line-through' }],
  ['uppercase', { textTransform: 'uppercase' }],
  ['rounded', { borderRadius: radii.sm }],
  ['rounded-lg', { borderRadius: radii.md }],
  ['rounded-full', { borderRadius: radii.pill }],
  ['border', { borderWidth: 1, borderColor: palette.gray200 }],
]);

/**
 * The empty key serves names without a side: "p-2" sets plain `padding`, while "px-2" sets
 * `paddingHorizontal`.
 */
const edges: { [name: string]: string } = {
  '': '',
  x: 'Horizontal',
  y: 'Vertical',
  t: 'Top',
  b: 'Bottom',
  l: 'Left',
  r: 'Right',
};

/**
 * Drops the first hyphen to form a palette key, so "gray-200" finds `gray200`. The cast only
 * quiets the type checker: a name the palette lacks gives undefined.
 */
function color(name: string): string | undefined {
  return palette[name.replace('-', '') as keyof typeof palette];
}

function style_of(name: string): TextStyle | undefined {
  const known = fixed.get(name);
  if (known) return known;
  // One step is 4 units, and halves are allowed: "mt-2" gives `marginTop: 8` and "px-1.5" gives
  // `paddingHorizontal: 6`.
  const space = /^([mp])([xytblr]?)-(\d+(?:\.5)?)$/.exec(name);
  if (space) {
    const member = `${space[1] === 'm' ? 'margin' : 'padding'}${edges[space[2]]}`;
    return { [member]: Number(space[3]) * 4 };
  }
  const [, kind, rest = ''] = /^(text|font|bg|border)-(.+)$/.exec(name) ?? [];
  // `Object.hasOwn` keeps out names that each object inherits, such as "constructor".
  if (kind === 'font' && Object.hasOwn(weights, rest)) return { fontWeight: weights[rest] };
  if (kind === 'text' && Object.hasOwn(font_sizes, rest))
    return { fontSize: font_sizes[rest][0], lineHeight: font_sizes[rest][1] };
  // Sizes and weights have been handled by now, so the rest can only be a colour: "text-lg" never
  // gets here, "text-gray-200" does.
  const value = color(rest);
  if (!value) return;
  if (kind === 'text') return { color: value };
  if (kind === 'bg') return { backgroundColor: value };
  if (kind === 'border') return { borderColor: value };
}

/**
 * Keyed by the whole string, so the same names in another order are a separate entry. Callers
 * share the stored object, and changing it would restyle every use of that string.
 */
const known_styles = new Map<string, TextStyle>();

/** The style for class names separated by blanks. Names without a meaning on the phone are ignored. */
export function class_style(names?: string | null): TextStyle | undefined {
  if (!names) return;
  let style = known_styles.get(names);
  if (!style) {
    // Later names win: "mt-2 mt-4" ends with a `marginTop` of 16. `Object.assign` skips the
    // undefined that unknown names and stray blanks produce.
    style = Object.assign({}, ...names.split(/\s+/).map(style_of)) as TextStyle;
    known_styles.set(names, style);
  }
  return style;
}
