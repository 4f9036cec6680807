/*
 * Defines a single theme and serves it together with its logo and the icons. The logo's SVG text
 * is built once when the module loads, then used both as a data URL within the theme and as a file
 * of its own, so the two can't differ.
 */
import { type Call, file, not_found } from '../http.ts';
import { routes } from '../router.ts';
import { icons } from '../views/icons.ts';

/** The word "Harbour" as lines. As text it would depend on the device's fonts, and might be cut off. */
const bowl = 'a5.5 6 0 1 1 11 0 5.5 6 0 0 1-11 0';
/**
 * Each piece starts with an absolute move, so the pieces join into one path without separators.
 * The bowl uses relative arcs, 11 to the right and 11 back, so it closes at whatever point
 * precedes it.
 */
const wordmark = [
  'M61 22v18M73 22v18M61 31h12',
  `M79 34${bowl}M90 28v12`,
  'M96 28v12M96 33c0-3 2-5 5-5',
  `M106 21v19M106 34${bowl}`,
  `M122 34${bowl}`,
  'M138 28v6.5a5 5.5 0 0 0 10 0V28M148 28v12',
  'M154 28v12M154 33c0-3 2-5 5-5',
].join('');

const logo = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 168 60" width="168" height="60">
<rect x="4" y="8" width="44" height="44" rx="10" fill="#1f6f78"/>
<path d="M14 40 26 18l12 22M19 33h14" fill="none" stroke="#fff" stroke-width="4" stroke-linecap="round" stroke-linejoin="round"/>
<path d="${wordmark}" fill="none" stroke="#1d2b32" stroke-width="3" stroke-linecap="round" stroke-linejoin="round"/></svg>`;

export const theme = {
  id: 1,
  name: 'Harbour',
  primary: '#1f6f78',
  secondary: '#c8553d',
  logo: `data:image/svg+xml;base64,${Buffer.from(logo).toString('base64')}`,
  has_favicon: false,
  tab_name: 'Harbour',
};

const picture = ({ args }: Call) => {
  // A request without a theme_id is refused too, because Number(undefined) is NaN.
  if (Number(args.theme_id) !== theme.id) throw not_found();
  return file('logo.svg', 'image/svg+xml', logo);
};

/** An unknown icon gets an empty body, because clients keep any text that they receive. */
const icon = (name: string | undefined) => file('icon.svg', 'image/svg+xml', icons.get(name ?? '') ?? '');

/**
 * Numeric icon ids count the keys of icons from 1, so a key inserted before others shifts their
 * ids. A number out of range ends in an empty body.
 */
export const theme_routes = routes(
  {
    'GET /theme/host_theme': () => theme,
    'GET /theme_logo': picture,
    'GET /theme/favicon': picture,
    'GET /widget_image': () => icon('box'),
    'GET /theme/tooltip_templates': () => [],
    'GET /icon/by_key/:key': ({ params }) => icon(params.key),
    'GET /icon/:id': ({ params }) => icon([...icons.keys()][Number(params.id) - 1]),
  },
  true,
);
