import { getAssetInfoAsync, getAssetsAsync } from 'expo-media-library/legacy';

export interface PhotoItem {
  node: { image: { uri: string; filename: string | null }; type: string };
}

const types = new Map([
  ['jpg', 'jpeg'],
  ['heif', 'heic'],
]);

function type_of(filename: string): string {
  const extension = filename.split('.').pop()!.toLowerCase();
  return `image/${types.get(extension) ?? extension}`;
}

/** Android gives the paths of its photos as they are written on the disk. */
const as_address = (uri: string) =>
  uri.startsWith('file:') ? uri.replace(/[%?#]/g, encodeURIComponent) : uri;

/** The newest photos of the device, newest first. */
export async function latest_photos(count: number): Promise<PhotoItem[]> {
  const { assets } = await getAssetsAsync({ first: count, mediaType: 'photo', sortBy: 'creationTime' });
  return assets.map(({ uri, filename }) => ({
    node: { image: { uri: as_address(uri), filename: filename || null }, type: type_of(filename || uri) },
  }));
}

/**
 * The address of a photo's file. iOS names its photos by an id of the library, which is enough to show them; the file
 * may have to come from the person's cloud first.
 */
export async function file_of_photo(uri: string): Promise<string> {
  if (!uri.startsWith('ph://')) return uri;
  const { localUri } = await getAssetInfoAsync(uri.slice('ph://'.length));
  if (!localUri) throw new Error('The photo has no file');
  // Edited photos carry a note about the edit.
  return localUri.replace(/#.*/, '');
}
