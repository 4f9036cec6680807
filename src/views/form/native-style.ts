import type { TextStyle } from 'react-native';
import type { GivenStyle } from '../../../core/fields/types';
import { is_object } from '../../../core/session/requests/answers';

const numbers = new Set(['fontSize', 'lineHeight', 'borderWidth', 'borderBottomWidth', 'flex']);
const colours = new Set(['backgroundColor', 'color', 'borderColor']);
const weights = new Set('normal bold 100 200 300 400 500 600 700 800 900'.split(' '));

/** Keeps the members of a browser style that a phone can draw. An invalid value would crash the phone app. */
export function transformToNativeStyle(style: GivenStyle | undefined): TextStyle {
  const entries = Object.entries(is_object(style) ? style : {}).flatMap(
    ([key, value]): [string, unknown][] => {
      if (numbers.has(key)) {
        const number = typeof value === 'number' ? value : Number.parseFloat(String(value));
        return Number.isFinite(number) ? [[key, number]] : [];
      }
      if (key === 'fontWeight') return typeof value === 'string' && weights.has(value) ? [[key, value]] : [];
      if (colours.has(key)) return typeof value === 'string' ? [[key, value]] : [];
      return [[key, value]];
    },
  );
  return Object.fromEntries(entries);
}

/** The members of a style that apply to text. Background and border belong to the box around it. */
export function text_part(style: TextStyle): TextStyle {
  return Object.fromEntries(
    Object.entries(style).filter(([key]) => key !== 'backgroundColor' && !key.startsWith('border')),
  );
}
