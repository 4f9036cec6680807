function hex_channels(colour: string): number[] {
  const digits = colour.slice(1);
  if (colour.length === 4) return [...digits].map(digit => Number.parseInt(digit + digit, 16));
  if (colour.length === 7) return [0, 2, 4].map(at => Number.parseInt(digits.slice(at, at + 2), 16));
  return [0, 0, 0];
}

export function hexAToRGBA(colour: string, alpha: string | number): string {
  return `rgba(${hex_channels(colour).join(',')},${alpha})`;
}

export function hexAToRGB(colour: string): string {
  return `rgb(${hex_channels(colour).join(',')})`;
}

/** Lighter by a percentage, darker by a negative one. Takes six-digit colours. */
export function lighten(colour: string, percent: number): string {
  const number = Number.parseInt(colour.replace('#', ''), 16);
  const amount = Math.round(2.55 * percent);
  const channels = [number >> 16, (number >> 8) & 255, number & 255];
  const digits = channels.map(channel =>
    Math.min(255, Math.max(0, channel + amount))
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${digits.join('')}`;
}

/** The bare numbers of an "rgb(...)" text, as style sheets want them to add an alpha of their own. */
export function getRGBValues(text: string): string {
  return text.replace(/[rgb()]/g, '');
}
