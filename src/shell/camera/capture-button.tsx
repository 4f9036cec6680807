/*
 * Draws the shutter button and takes one photo per press. A press goes through `take`, which lets
 * `take_picture` retry while the camera isn't ready, and then hands the file's path to the opener.
 * Every failure on the way ends in a logged error and a toast, after which the button can be
 * pressed again.
 */
import { type RefObject, useRef } from 'react';
import { type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import type { LiveCameraRef } from '../../host/live-camera';
import { palette, show_toast } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { CAPTURE_BUTTON_SIZE } from '../../views/widgets/camera-layout';

export interface Photo {
  /** Path of the local file. */
  path: string;
}

interface CaptureButtonProps {
  camera: RefObject<LiveCameraRef | null>;
  onMediaCaptured(media: Photo, type: 'photo'): void;
  enabled: boolean;
  style?: StyleProp<ViewStyle>;
}

/** In ms: how long to retry a photo. A camera may report that it is ready too early, or have just been switched. */
const patience = 3000;

/**
 * Tries again every 50 ms while the camera reports that it isn't ready, so about 60 times at most
 * if each attempt fails at once. Other errors are thrown immediately. The result is undefined if
 * the camera has been unmounted in the meantime.
 */
async function take_picture(camera: CaptureButtonProps['camera']) {
  const until = performance.now() + patience;
  for (;;) {
    try {
      // Without `await`, a rejected promise would leave the function without passing through the
      // `catch` below.
      return await camera.current?.takePictureAsync({ quality: 0.9, exif: false, imageType: 'jpg' });
    } catch (error) {
      // iPhones use two error codes: one for a camera that isn't ready, one for its output.
      const is_early = /_NOT_READY$/.test(String((error as { code?: unknown }).code));
      // The time is checked only after a failure, so an attempt that began before the limit may
      // still succeed after it.
      if (!is_early || performance.now() > until) throw error;
      await new Promise(resolve => setTimeout(resolve, 50));
    }
  }
}

/** The shutter button. */
export function CaptureButton({ camera, onMediaCaptured, enabled, style }: CaptureButtonProps) {
  const translate = useTranslate();
  // A ref changes at once, while state would let a second press through before the next render.
  const busy = useRef(false);

  async function take() {
    if (busy.current) return;
    busy.current = true;
    try {
      if (!camera.current) throw new Error('Camera ref is null!');
      const taken = await take_picture(camera);
      if (!taken?.uri) throw new Error('The camera gave no photo');
      onMediaCaptured({ path: taken.uri }, 'photo');
    } catch (error) {
      console.error('Failed to take photo!', error);
      show_toast({ type: 'error', text: translate('The photo could not be taken') });
    } finally {
      // Runs after failures too; otherwise one failed photo would block the button for good.
      busy.current = false;
    }
  }

  return (
    <Pressable
      role="button"
      aria-label={translate('Take photo')}
      aria-disabled={!enabled}
      disabled={!enabled}
      repeats="photo"
      onPress={() => void take()}
      style={({ pressed }) => [
        styles.ring,
        { opacity: enabled ? 1 : 0.3, transform: [{ scale: enabled && !pressed ? 0.9 : 0.6 }] },
        style,
      ]}
    />
  );
}

const styles = StyleSheet.create({
  ring: {
    width: CAPTURE_BUTTON_SIZE,
    height: CAPTURE_BUTTON_SIZE,
    borderRadius: CAPTURE_BUTTON_SIZE / 2,
    borderWidth: CAPTURE_BUTTON_SIZE / 10,
    borderColor: palette.white,
  },
});
