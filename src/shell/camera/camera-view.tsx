import { CameraView as LiveView } from 'expo-camera';
import { useEffect, useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { on_back } from '../../host/back';
import { IconButton, palette, veils } from '../../ui';
import { CAPTURE_BUTTON_SIZE, SAFE_AREA_PADDING } from '../../views/widgets/camera-layout';
import { Preview } from '../../views/widgets/photo-preview';
import { useTranslate } from '../translate';

export interface Photo {
  /** Of the local file. */
  path: string;
}

export interface CameraViewProps {
  open: boolean;
  /** Gets the photo that was confirmed; the camera stays until its opener closes it. */
  onMediaCaptured(photo: Photo): void;
  closeCamera(): void;
}

/** The camera, over everything else. */
export function CameraView({ open, onMediaCaptured, closeCamera }: CameraViewProps) {
  const translate = useTranslate();
  const camera = useRef<LiveView>(null);
  const [facing, set_facing] = useState<'back' | 'front'>('back');
  const [ready, set_ready] = useState(false);
  const [photo, set_photo] = useState<Photo>();

  useEffect(
    () =>
      on_back(() => {
        closeCamera();
        return true;
      }),
    [closeCamera],
  );

  async function take() {
    try {
      const taken = await camera.current?.takePictureAsync({ quality: 0.9 });
      if (!taken) throw new Error('The camera gave no photo');
      set_photo({ path: taken.uri });
    } catch (error) {
      console.error('Failed to take photo!', error);
    }
  }

  if (photo)
    return (
      <Preview
        source={{ uri: photo.path }}
        media={photo}
        confirm={onMediaCaptured}
        cancel={() => set_photo(undefined)}
      />
    );
  return (
    <View style={styles.ground}>
      <LiveView
        ref={camera}
        active={open}
        facing={facing}
        onCameraReady={() => set_ready(true)}
        style={StyleSheet.absoluteFill}
      />
      <IconButton
        name="arrow-back"
        size={25}
        color={palette.white}
        label={translate('Close')}
        containerStyle={[styles.round, { left: SAFE_AREA_PADDING.paddingLeft }]}
        onPress={closeCamera}
      />
      <IconButton
        name="flip-camera-ios"
        size={25}
        color={palette.white}
        label={translate('Other camera')}
        containerStyle={[styles.round, { right: SAFE_AREA_PADDING.paddingRight }]}
        onPress={() => set_facing(facing === 'back' ? 'front' : 'back')}
      />
      {ready ? (
        <Pressable
          role="button"
          aria-label={translate('Take photo')}
          style={styles.shutter}
          onPress={() => void take()}
        />
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  ground: { ...StyleSheet.absoluteFill, zIndex: 10_000, backgroundColor: palette.black },
  round: {
    position: 'absolute',
    top: SAFE_AREA_PADDING.paddingTop,
    width: 40,
    height: 40,
    backgroundColor: veils.photo,
  },
  shutter: {
    position: 'absolute',
    bottom: SAFE_AREA_PADDING.paddingBottom,
    alignSelf: 'center',
    width: CAPTURE_BUTTON_SIZE,
    height: CAPTURE_BUTTON_SIZE,
    borderRadius: CAPTURE_BUTTON_SIZE / 2,
    borderWidth: CAPTURE_BUTTON_SIZE / 10,
    borderColor: palette.white,
  },
});
