import { initialWindowMetrics } from 'react-native-safe-area-context';

export const CONTENT_SPACING = 15;

const { top = 0, left = 0, right = 0 } = initialWindowMetrics?.insets ?? {};

/** What lies over the camera's picture keeps clear of the device's edges. */
export const SAFE_AREA_PADDING = {
  paddingLeft: left + CONTENT_SPACING,
  paddingTop: top + CONTENT_SPACING,
  paddingRight: right + CONTENT_SPACING,
  paddingBottom: CONTENT_SPACING,
};

export const CAPTURE_BUTTON_SIZE = 78;
