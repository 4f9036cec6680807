/** The browser asks when the camera opens; only a refusal of earlier is known before. */
export async function requestCameraPermission(): Promise<boolean | undefined> {
  if (!navigator.mediaDevices) return false;
  try {
    const { state } = await navigator.permissions.query({ name: 'camera' });
    return state !== 'denied';
  } catch {
    return true; // Not every browser tells.
  }
}

/** Photos come from the browser's file dialog, which needs no permission. */
export const requestReadWritePermission = async () => true;
