import { BackHandler } from 'react-native';

/** The system's back key. A handler that returns true has used it up; the newest is asked first. */
export function on_back(handler: () => boolean): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', handler);
  return () => subscription.remove();
}
