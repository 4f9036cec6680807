import { BackHandler } from 'react-native';

/** Listens to the phone's back key. The newest handler is asked first. A handler that returns true stops the others. */
export function on_back(handler: () => boolean): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', handler);
  return () => subscription.remove();
}
