import * as SplashScreen from 'expo-splash-screen';

/** Keeps the splash screen until the app knows what to show. */
export function hold_splash() {
  SplashScreen.preventAutoHideAsync().catch(() => undefined);
}

export function hide_splash() {
  SplashScreen.hideAsync().catch(() => undefined);
}
