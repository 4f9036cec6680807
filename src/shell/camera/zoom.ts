// Turns a pinch into the camera's zoom. The worklets run on the UI thread at every move of the fingers.

export const MAX_ZOOM_FACTOR = 20;

/** The zoom range of a device. Missing members count as 1. */
interface ZoomRange {
  minZoom?: number;
  neutralZoom?: number;
  maxZoom?: number;
}

/** Relates the pinch value (`_in`, from 0 to 1) to the share of the device's zoom range (`_out`). */
interface ZoomScale {
  /** The pinch value at which a newly opened camera starts. */
  neutral_in: number;
  neutral_out: number;
  top_out: number;
}

/** Interpolates between the points. Before the first and after the last one the result stays the same. */
function through(points: [x: number, y: number][], x: number): number {
  'worklet';
  let [from_x, from_y] = points[0];
  if (x <= from_x) return from_y;
  for (const [to_x, to_y] of points) {
    if (x <= to_x && to_x > from_x) return from_y + ((x - from_x) / (to_x - from_x)) * (to_y - from_y);
    from_x = to_x;
    from_y = to_y;
  }
  return from_y;
}

export function zoom_scale({ minZoom = 1, neutralZoom = 1, maxZoom = 1 }: ZoomRange): ZoomScale {
  const cap = Math.min(maxZoom, MAX_ZOOM_FACTOR);
  const neutral_out = (neutralZoom - minZoom) / (maxZoom - minZoom);
  return { neutral_out, neutral_in: (neutral_out / cap) * maxZoom, top_out: cap / maxZoom };
}

/** The camera's zoom: 0 for its widest picture, 1 for its closest. */
export function camera_zoom({ neutral_in, neutral_out, top_out }: ZoomScale, value: number): number {
  'worklet';
  // A device that can't zoom has no neutral point.
  if (!Number.isFinite(neutral_out)) return 0;
  return through(
    [
      [0, 0],
      [neutral_in, neutral_out],
      [1, top_out],
    ],
    value,
  );
}

/**
 * The pinch value after a gesture that began at `start`. Two thirds of the first distance between the fingers zoom out
 * completely, three times that distance zooms in completely.
 */
export function pinched(start: number, scale: number): number {
  'worklet';
  const way = through(
    [
      [2 / 3, -1],
      [1, 0],
      [3, 1],
    ],
    scale,
  );
  return through(
    [
      [-1, 0],
      [0, start],
      [1, 1],
    ],
    way,
  );
}
