/** The design tokens: every colour and size that a component uses comes from here. */
import { createContext, useContext } from 'react';
import type { TextStyle, ViewStyle } from 'react-native';

export const palette = {
  white: '#ffffff',
  black: '#000000',
  gray50: '#f9fafb',
  gray100: '#f3f4f6',
  gray200: '#e5e7eb',
  gray300: '#d1d5db',
  gray400: '#9ca3af',
  gray500: '#6b7280',
  gray600: '#4b5563',
  gray700: '#374151',
  gray800: '#1f2937',
  gray900: '#111827',
  red50: '#fef2f2',
  red100: '#fee2e2',
  red500: '#ef4444',
  red600: '#dc2626',
  red700: '#b91c1c',
  green50: '#ecfdf5',
  green500: '#10b981',
  green700: '#065f46',
  amber50: '#fffbeb',
  amber500: '#f59e0b',
  amber600: '#d97706',
  amber700: '#92400e',
  blue50: '#eff6ff',
  blue500: '#3b82f6',
  blue700: '#1e40af',
} as const;

/** Half-transparent colours. */
export const veils = {
  /** Over content that can't be used at the moment. */
  busy: 'rgba(108, 108, 108, 0.1)',
  /** Behind controls on a photo. */
  photo: 'rgba(140, 140, 140, 0.3)',
} as const;

/** The menu's colours where the server gives none. */
export const menu_colors = { category: 'rgb(250, 250, 255)', heading: 'rgb(100, 100, 110)' } as const;

/** Behind the initials of people. Their places matter: each person has the same colour on all devices. */
export const avatar_colors = [
  palette.blue500,
  palette.green500,
  '#8b5cf6',
  palette.amber500,
  '#f43f5e',
  '#06b6d4',
  '#6366f1',
  '#14b8a6',
] as const;

/** Colours of the server's theme. A missing one is replaced by a colour of the palette. */
export interface ThemeValues {
  primary?: string;
  secondary?: string;
  light_selected?: string;
  [key: string]: unknown;
}

export function buildColors(values?: ThemeValues | null) {
  const primary = values?.primary || palette.blue500;
  return {
    primary,
    secondary: values?.secondary || palette.gray600,
    lightSelected: values?.light_selected || palette.gray100,
    border: {
      subtle: palette.gray200,
      default: palette.gray300,
      strong: palette.gray500,
      focus: primary,
    },
    surface: {
      default: palette.white,
      muted: palette.gray50,
      readonly: palette.gray100,
      raised: palette.white,
      overlay: 'rgba(0, 0, 0, 0.45)',
    },
    text: {
      primary: palette.gray900,
      secondary: palette.gray700,
      muted: palette.gray500,
      placeholder: palette.gray400,
      inverse: palette.white,
      link: primary,
    },
    state: {
      error: { bg: palette.red50, fg: palette.red700, border: palette.red500 },
      success: { bg: palette.green50, fg: palette.green700, border: palette.green500 },
      warning: { bg: palette.amber50, fg: palette.amber700, border: palette.amber500 },
      info: { bg: palette.blue50, fg: palette.blue700, border: palette.blue500 },
    },
    palette,
  };
}

export type Colors = ReturnType<typeof buildColors>;

export const spacing = { none: 0, xs: 4, sm: 8, md: 12, lg: 16, xl: 24, xxl: 32, xxxl: 48 } as const;

export const radii = { none: 0, sm: 4, md: 8, lg: 12, xl: 16, pill: 999 } as const;

const type = (fontSize: number, lineHeight: number, fontWeight: TextStyle['fontWeight']) => ({
  fontSize,
  lineHeight,
  fontWeight,
});

export const typography = {
  caption: type(11, 14, '400'),
  labelSmall: type(12, 16, '400'),
  label: type(13, 18, '500'),
  bodySmall: type(13, 18, '400'),
  body: type(15, 22, '400'),
  titleSmall: type(15, 20, '600'),
  title: type(17, 22, '600'),
  heading: type(20, 26, '700'),
} as const;

/** For a text that fills a row. Without `minWidth: 0`, browsers let a long word push other elements out of the row. */
export const fills_row: TextStyle = { flex: 1, minWidth: 0 };

const shadow = (
  height: number,
  shadowOpacity: number,
  shadowRadius: number,
  elevation: number,
): ViewStyle => ({
  shadowColor: height ? palette.black : 'transparent',
  shadowOffset: { width: 0, height },
  shadowOpacity,
  shadowRadius,
  elevation,
});

export const elevation = {
  none: shadow(0, 0, 0, 0),
  low: shadow(1, 0.08, 2, 1),
  medium: shadow(2, 0.12, 4, 3),
  high: shadow(4, 0.18, 8, 8),
} as const;

export type Elevation = keyof typeof elevation;

export interface Tokens {
  colors: Colors;
  spacing: typeof spacing;
  radii: typeof radii;
  typography: typeof typography;
  elevation: typeof elevation;
}

/** Filled by the shell with the server's theme, because the UI kit doesn't know the core. */
export const ThemeValuesContext = createContext<ThemeValues | undefined>(undefined);

const built = new Map<string, Tokens>();

/** Returns the same object for the same colours, so that a redraw doesn't change the tokens' identity. */
function tokens_for(values?: ThemeValues | null): Tokens {
  const key = [values?.primary, values?.secondary, values?.light_selected].join('|');
  let tokens = built.get(key);
  if (!tokens) {
    tokens = { colors: buildColors(values), spacing, radii, typography, elevation };
    built.set(key, tokens);
  }
  return tokens;
}

export function useTokens(): Tokens {
  return tokens_for(useContext(ThemeValuesContext));
}
