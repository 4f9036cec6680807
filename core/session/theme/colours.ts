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

/** The contrast ratio to white, from 1 to 21, as the accessibility guidelines define it. */
export function contrast_to_white(channels: readonly number[]): number {
  const [red, green, blue] = channels.map(channel => {
    const share = channel / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 1.05 / (0.2126 * red + 0.7152 * green + 0.0722 * blue + 0.05);
}

const least_contrast = 3;

/**
 * Company colours are used for text on white and behind white text. This darkens a colour that is too light for that,
 * and keeps its tone. Takes hexadecimal colours, and gives any other text back as it is.
 */
export function readable(colour: string): string {
  if (!/^#([\da-f]{3}|[\da-f]{6})$/i.test(colour)) return colour;
  const given = hex_channels(colour);
  if (contrast_to_white(given) >= least_contrast) return colour;
  const [lowest, highest] = [Math.min(...given), Math.max(...given)];
  const lightness = (lowest + highest) / 510;
  const saturation = lowest === highest ? 0 : (highest - lowest) / (255 * (1 - Math.abs(2 * lightness - 1)));
  for (let target = lightness; ; target -= 0.005) {
    const span = 255 * saturation * (1 - Math.abs(2 * target - 1));
    const floor = 255 * target - span / 2;
    const channels = given.map(channel =>
      Math.round(floor + (span * (channel - lowest)) / (highest - lowest || 1)),
    );
    if (contrast_to_white(channels) >= least_contrast)
      return `#${channels.map(channel => channel.toString(16).padStart(2, '0')).join('')}`;
  }
}
