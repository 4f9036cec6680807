import { Camera } from 'expo-camera';
import { requestPermissionsAsync } from 'expo-media-library/legacy';
import { with_system_sheet } from './system-sheet';

/** Asks for the camera. Undefined when the request itself fails, which callers treat as refused. */
export async function requestCameraPermission(): Promise<boolean | undefined> {
  try {
    return (await Camera.requestCameraPermissionsAsync()).granted;
  } catch (error) {
    console.warn('The camera permission could not be asked for', error);
  }
}

/**
 * Asks for access to the photo library. The library's own function knows which permission each system version needs. It
 * also counts access to only some photos as granted.
 */
export async function requestReadWritePermission(): Promise<boolean> {
  try {
    // On iPhones, a sheet lets the user choose the photos to share.
    return (await with_system_sheet(() => requestPermissionsAsync(false, ['photo']))).granted;
  } catch (error) {
    console.warn('The photo permission could not be asked for', error);
    return false;
  }
}
