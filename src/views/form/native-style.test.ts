/*
 * Checks which members of a style survive the conversion, and in what form.
 */
import { expect, test } from 'vitest';
import { transformToNativeStyle } from './native-style';

test('keeps only the members of a browser style that a phone can draw', () => {
  const given: any = {
    fontWeight: 700,
    fontSize: '14px',
    lineHeight: 'normal',
    color: 5,
    margin: 4,
    borderColor: 'red',
  };
  // '14px' parses to 14. 'normal' gives NaN, and the weight 700 and the colour 5 aren't strings,
  // so these three go.
  expect(transformToNativeStyle(given)).toEqual({ fontSize: 14, margin: 4, borderColor: 'red' });
  expect(given.fontSize).toBe('14px');
  expect(transformToNativeStyle('bold')).toEqual({});
  expect(transformToNativeStyle({ fontWeight: '600', flex: 1 })).toEqual({ fontWeight: '600', flex: 1 });
});
