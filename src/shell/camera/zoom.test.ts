/*
 * Checks the zoom arithmetic at its ends, at its middle and beyond its limits, without a camera.
 */
import { expect, test } from 'vitest';
import { camera_zoom, pinched, zoom_scale } from './zoom';

// An empty range gives 0 / 0, so `neutral_out` is NaN and every zoom is 0. For 0.5 to 40, the top
// is 20 / 40 = 0.5.
test.each([
  ['that is unknown', {}, [0, 0, 0]],
  ['of 1 to 20', { minZoom: 1, neutralZoom: 1, maxZoom: 20 }, [0, 0.5, 1]],
  // The zoom ends at 20 times. A wide-angle lens starts at its neutral point.
  ['of 0.5 to 40', { minZoom: 0.5, neutralZoom: 1, maxZoom: 40 }, [0, 0.25, 0.5]],
])('the zoom of a device with a range %s', (_case, range, expected) => {
  const scale = zoom_scale(range);
  const seen = [0, 0.5, 1].map(value => camera_zoom(scale, value));
  for (const [i, zoom] of expected.entries()) expect(seen[i]).toBeCloseTo(zoom, 3);
  if (Number.isFinite(scale.neutral_in))
    expect(camera_zoom(scale, scale.neutral_in)).toBeCloseTo(scale.neutral_out);
});

// Spreading to 2 is halfway from 1 to 3, so the result is halfway from 0.3 to 1: 0.65.
test.each([
  [0.3, 1, 0.3],
  [0.3, 2 / 3, 0],
  [0.3, 0.2, 0],
  [0.3, 2, 0.65],
  [0.3, 3, 1],
  [0.3, 9, 1],
  [0, 0.5, 0],
])('a pinch that starts at zoom %d and spreads the fingers %d times', (start, scale, expected) => {
  expect(pinched(start, scale)).toBeCloseTo(expected);
});
