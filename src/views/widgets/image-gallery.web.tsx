/*
 * Opening starts the file dialog, and the picked image is shown in a preview whose confirmation
 * calls `setValue`. A dialog that ends without a file, or fails, closes the gallery.
 */
import { useEffect, useRef, useState } from 'react';
import type { PhotoItem } from '../../host/photo-library';
import { pick_file } from '../../host/pick-file';
import type { ImageGalleryProps } from './image-gallery';
import { Preview } from './photo-preview';

/** Lets the user choose a photo in the browser's file dialog, since a browser can't list the photos on a device. */
export function ImageGallery({ open, onRequestClose, setValue }: ImageGalleryProps) {
  const [photo, set_photo] = useState<PhotoItem>();
  // The effect runs again only when `open` changes, so it reads the newest callback from here.
  const close = useRef(onRequestClose);
  close.current = onRequestClose;
  useEffect(() => {
    if (!open) return;
    // Closing or unmounting sets this to false, so a late answer is ignored.
    let wanted = true;
    pick_file(['image/*']).then(
      file => {
        if (!wanted) return;
        if (!file) return close.current();
        set_photo({ node: { image: { uri: file.uri, filename: file.name }, type: file.type } });
      },
      () => wanted && close.current(),
    );
    return () => {
      wanted = false;
      set_photo(undefined);
    };
  }, [open]);
  if (!photo) return null;
  return (
    <Preview
      source={{ uri: photo.node.image.uri }}
      media={photo}
      confirm={setValue}
      cancel={onRequestClose}
    />
  );
}
