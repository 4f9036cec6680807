/** Distance between the controls on the camera's picture and the edges of the screen. */
export const CONTENT_SPACING = 15;

export const CAPTURE_BUTTON_SIZE = 78;
