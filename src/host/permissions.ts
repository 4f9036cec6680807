import { Camera } from 'expo-camera';
import { requestPermissionsAsync } from 'expo-media-library/legacy';
import { PermissionsAndroid, Platform } from 'react-native';

/** Nothing when the request itself fails: callers treat that as refused. */
export async function requestCameraPermission(): Promise<boolean | undefined> {
  try {
    return (await Camera.requestCameraPermissionsAsync()).granted;
  } catch (error) {
    console.warn('The camera permission could not be asked for', error);
  }
}

/** To read the photo library. */
export async function requestReadWritePermission(): Promise<boolean> {
  if (Platform.OS !== 'android') return (await requestPermissionsAsync()).granted;
  const { READ_MEDIA_IMAGES, READ_MEDIA_VIDEO, READ_EXTERNAL_STORAGE } = PermissionsAndroid.PERMISSIONS;
  const wanted = Platform.Version >= 33 ? [READ_MEDIA_IMAGES, READ_MEDIA_VIDEO] : [READ_EXTERNAL_STORAGE];
  const answers = await PermissionsAndroid.requestMultiple(wanted);
  return wanted.every(permission => answers[permission] === PermissionsAndroid.RESULTS.GRANTED);
}
