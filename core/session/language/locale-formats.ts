/** The tokens of the date library for the server's date directives, in the order in which they are replaced. */
const tokens = [
  ['%a', 'ddd'],
  ['%A', 'dddd'],
  ['%w', 'd'],
  ['%d', 'DD'],
  ['%b', 'MMM'],
  ['%B', 'MMMM'],
  ['%m', 'MM'],
  ['%y', 'YY'],
  ['%Y', 'YYYY'],
  ['%H', 'HH'],
  ['%I', 'hh'],
  ['%p', 'A'],
  ['%M', 'mm'],
  ['%S', 'ss'],
  ['%f', 'SSS'],
  ['%z', 'ZZ'],
  ['%Z', 'zz'],
  ['%j', 'DDDD'],
  ['%U', 'ww'],
  ['%W', 'WW'],
  ['%c', 'llll'],
  ['%x', 'L'],
  ['%X', 'LTS'],
  ['%', '%%'],
] as const;

const display_formats = new Map<string, string>();

export function display_format(format: string): string {
  let display = display_formats.get(format);
  if (display === undefined) {
    display = tokens.reduce((text, [directive, token]) => text.replace(directive, token), format);
    display_formats.set(format, display);
  }
  return display;
}

/** Precisions that name calendar days. The time zone doesn't move these. */
export const calendar_grains = ['year', 'month', 'day'];

const components = [
  { precision: 'year', directive: '%Y' },
  { precision: 'month', directive: '%m' },
  { precision: 'day', directive: '%d' },
  { precision: 'hour', directive: '%H' },
  { precision: 'minute', directive: '%M' },
  { precision: 'second', directive: '%S' },
].map((component, rank) => ({ ...component, rank, is_time: rank > 2 }));

/** Cuts a format down to a precision, and keeps the order of its parts. So a group by month shows no day. */
export function cut_format(format: string, precision: string | false | undefined): string {
  const finest = components.find(component => component.precision === precision);
  if (!finest) return format;
  return components
    .map(component => ({ ...component, place: format.indexOf(component.directive) }))
    .filter(({ place, rank }) => place >= 0 && rank <= finest.rank)
    .sort((a, b) => a.place - b.place)
    .reduce((text, { directive, is_time }, index, parts) => {
      const former = parts[index - 1];
      if (!former) return directive;
      const separator = is_time ? (former.is_time ? ':' : ' ') : '-';
      return text + separator + directive;
    }, '');
}
