/** The browser itself asks when the camera opens. Only an earlier refusal is known in advance. */
export async function requestCameraPermission(): Promise<boolean | undefined> {
  if (!navigator.mediaDevices) return false;
  try {
    const { state } = await navigator.permissions.query({ name: 'camera' });
    return state !== 'denied';
  } catch {
    return true; // Some browsers don't know the permission "camera".
  }
}

/** Photos come from the browser's file dialog, which needs no permission. */
export const requestReadWritePermission = async () => true;
