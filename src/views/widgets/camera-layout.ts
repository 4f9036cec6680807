/** Between the device's edges and bars and what lies over the camera's picture. */
export const CONTENT_SPACING = 15;

export const CAPTURE_BUTTON_SIZE = 78;
