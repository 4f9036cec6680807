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

/** Android returns raw paths, but refuses addresses with characters such as brackets. */
const as_address = (uri: string) =>
  uri.startsWith('file:') ? encodeURI(uri).replace(/[?#]/g, encodeURIComponent) : uri;

/** The newest photos of the device, newest first. */
export async function latest_photos(count: number): Promise<PhotoItem[]> {
  const { assets } = await getAssetsAsync({ first: count, mediaType: 'photo', sortBy: 'creationTime' });
  return assets.map(({ uri, filename }) => ({
    node: { image: { uri: as_address(uri), filename: filename || null }, type: type_of(filename || uri) },
  }));
}

/**
 * The address of a photo's file. iOS identifies photos by a library id ("ph://"), which is enough to show them. To read
 * one, its file is needed, which may have to be downloaded from the user's cloud first.
 */
export async function file_of_photo(uri: string): Promise<string> {
  if (!uri.startsWith('ph://')) return uri;
  const { localUri } = await getAssetInfoAsync(uri.slice('ph://'.length));
  if (!localUri) throw new Error('The photo has no file');
  // iOS appends a "#" and details of the edit to the address of an edited photo.
  return localUri.replace(/#.*/, '');
}
