import { getAssetInfoAsync, getAssetsAsync } from 'expo-media-library/legacy';
import { Platform } from 'react-native';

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

/** The newest photos of the device, newest first. */
export async function latest_photos(count: number): Promise<PhotoItem[]> {
  const { assets } = await getAssetsAsync({ first: count, mediaType: 'photo', sortBy: 'creationTime' });
  return Promise.all(
    assets.map(async asset => {
      // iOS names its photos by an id of the library; a file is behind it.
      const info = Platform.OS === 'ios' ? await getAssetInfoAsync(asset).catch(() => undefined) : undefined;
      const image = { uri: info?.localUri ?? asset.uri, filename: asset.filename || null };
      return { node: { image, type: type_of(asset.filename || image.uri) } };
    }),
  );
}
