/*
 * Shows a live camera, and once a photo is taken, a preview in its place that the user confirms or
 * cancels. A pinch changes one shared value, from which the zoom passed to the camera is derived
 * without a React render; a double tap or the flip button changes sides. A side that fails to
 * mount is noted in `broken` and the other one is tried. When both have failed, a notice replaces
 * the picture and the shutter, and only the close button is left.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { Gesture, GestureDetector, GestureHandlerRootView } from 'react-native-gesture-handler';
import { useDerivedValue, useSharedValue } from 'react-native-reanimated';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useTranslate } from '../../hooks/translate';
import { on_back } from '../../host/back';
import { LiveCamera, type LiveCameraRef } from '../../host/live-camera';
import { IconButton, palette, ToastLayer, typography, useOpenWindow, veils } from '../../ui';
import { CONTENT_SPACING } from '../../views/widgets/camera-layout';
import { Preview } from '../../views/widgets/photo-preview';
import { CaptureButton, type Photo } from './capture-button';
import { camera_zoom, MAX_ZOOM_FACTOR, pinched, zoom_scale } from './zoom';

interface CameraViewProps {
  /**
   * Passed to the live camera as `active`. The screen around it is drawn whatever the value is.
   */
  open: boolean;
  /** Called with the photo that the user confirmed. The camera stays open until its opener closes it. */
  onMediaCaptured(photo: Photo): void;
  /**
   * Only a request: this component goes on drawing itself until its opener removes it.
   */
  closeCamera(): void;
}

/** The camera library doesn't report a device's zoom range, so assume this one. */
const scale = zoom_scale({ minZoom: 1, neutralZoom: 1, maxZoom: MAX_ZOOM_FACTOR });

/** The camera, in full screen above everything else. */
export function CameraView({ open, onMediaCaptured, closeCamera }: CameraViewProps) {
  useOpenWindow(open);
  const translate = useTranslate();
  const insets = useSafeAreaInsets();
  const top = insets.top + CONTENT_SPACING;
  const camera = useRef<LiveCameraRef>(null);
  const [facing, set_facing] = useState<'back' | 'front'>('back');
  // The sides that failed to mount, without duplicates. Its length is also the key of
  // `LiveCamera`, so the first failure mounts a new camera instead of reusing the failed one.
  const [broken, set_broken] = useState<readonly string[]>([]);
  // Stays true after a change of sides, so the shutter remains visible while the other camera
  // starts. The retries in `take_picture` cover that time.
  const [ready, set_ready] = useState(false);
  const [photo, set_photo] = useState<Photo>();
  const value = useSharedValue(scale.neutral_in);
  const start = useSharedValue(scale.neutral_in);
  // With the assumed range of 1 to 20, `neutral_out` is 0 / 19 = 0 and `top_out` is 20 / 20 = 1,
  // so a pinch value of 0.5 gives a zoom of 0.5.
  const zoom = useDerivedValue(() => camera_zoom(scale, value.value));

  useEffect(
    () =>
      on_back(() => {
        closeCamera();
        return true;
      }),
    [closeCamera],
  );

  // Both dependencies are shared values, which keep their identity, so the gestures aren't rebuilt
  // at each render. That is why `turn` uses an updater instead of reading `facing`, which would be
  // outdated here.
  const { gestures, turn } = useMemo(() => {
    const turn = () => {
      value.value = scale.neutral_in;
      set_facing(current => (current === 'back' ? 'front' : 'back'));
    };
    const pinch = Gesture.Pinch()
      .onBegin(() => {
        // `event.scale` is relative to the beginning of the pinch, so the value from that moment
        // has to be kept. Applying the scale to the current value would compound it at every
        // update.
        start.value = value.value;
      })
      .onUpdate(event => {
        value.value = pinched(start.value, event.scale);
      });
    // `turn` sets React state, so it has to run on the JS thread and not as a worklet.
    const double_tap = Gesture.Tap().numberOfTaps(2).runOnJS(true).onEnd(turn);
    return { turn, gestures: Gesture.Simultaneous(pinch, double_tap) };
  }, [start, value]);

  function fail(message: string) {
    console.warn(`The ${facing} camera failed: ${message}`);
    // The set keeps a side that fails twice from counting as two. If the back camera fails first,
    // the list has one entry and the front is tried; if that fails too, the list has two and
    // nothing is left to turn to.
    const all = [...new Set([...broken, facing])];
    set_broken(all);
    if (all.length < 2) turn();
  }

  // This return has to stay below all hooks, because their number may not change between renders.
  // Cancelling clears the photo, which mounts the camera again.
  if (photo)
    return (
      <Preview
        source={{ uri: photo.path }}
        media={photo}
        confirm={onMediaCaptured}
        cancel={() => set_photo(undefined)}
      />
    );
  const none_works = broken.length > 1;
  return (
    <GestureHandlerRootView style={styles.ground}>
      {none_works ? (
        <View style={styles.notice}>
          <Text role="alert" style={[typography.title, styles.words]}>
            {translate("The camera can't be used")}
          </Text>
        </View>
      ) : (
        <GestureDetector gesture={gestures}>
          <View style={StyleSheet.absoluteFill} collapsable={false}>
            <LiveCamera
              key={broken.length}
              ref={camera}
              zoom={zoom}
              active={open}
              facing={facing}
              onCameraReady={() => set_ready(true)}
              onMountError={({ message }) => fail(message)}
              style={StyleSheet.absoluteFill}
            />
          </View>
        </GestureDetector>
      )}
      <IconButton
        name="arrow-back"
        size={25}
        color={palette.white}
        label={translate('Close')}
        containerStyle={[styles.round, { top, left: insets.left + CONTENT_SPACING }]}
        onPress={closeCamera}
      />
      {broken.length ? null : (
        <IconButton
          name="flip-camera-ios"
          size={25}
          color={palette.white}
          label={translate('Other camera')}
          containerStyle={[styles.round, { top, right: insets.right + CONTENT_SPACING }]}
          onPress={turn}
        />
      )}
      {ready && !none_works ? (
        <CaptureButton
          camera={camera}
          enabled
          onMediaCaptured={set_photo}
          style={[styles.shutter, { bottom: insets.bottom + CONTENT_SPACING }]}
        />
      ) : null}
      <ToastLayer />
    </GestureHandlerRootView>
  );
}

const styles = StyleSheet.create({
  ground: { ...StyleSheet.absoluteFill, zIndex: 10_000, backgroundColor: palette.black },
  notice: { flex: 1, justifyContent: 'center', padding: 32 },
  words: { color: palette.white, textAlign: 'center' },
  round: {
    position: 'absolute',
    width: 40,
    height: 40,
    backgroundColor: veils.photo,
  },
  shutter: { position: 'absolute', alignSelf: 'center' },
});
