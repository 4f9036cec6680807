import { Camera } from 'expo-camera';
import { requestPermissionsAsync } from 'expo-media-library/legacy';
import { with_system_sheet } from './system-sheet';

/** Nothing when the request itself fails: callers treat that as refused. */
export async function requestCameraPermission(): Promise<boolean | undefined> {
  try {
    return (await Camera.requestCameraPermissionsAsync()).granted;
  } catch (error) {
    console.warn('The camera permission could not be asked for', error);
  }
}

/**
 * To read the photo library. The library's own question knows what each system's version wants, and that a person
 * who shows only some photos has not refused.
 */
export async function requestReadWritePermission(): Promise<boolean> {
  try {
    // Who shows only some photos picks them in a sheet.
    return (await with_system_sheet(() => requestPermissionsAsync(false, ['photo']))).granted;
  } catch (error) {
    console.warn('The photo permission could not be asked for', error);
    return false;
  }
}
