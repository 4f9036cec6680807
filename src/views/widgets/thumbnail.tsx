import { type ReactNode, useEffect, useState } from 'react';
import { Image, StyleSheet } from 'react-native';
import { useReconnect } from '../../shell/reconnect';
import { radii } from '../../ui';

const drawn = /\.(png|jpe?g|gif|webp|bmp)$/i;

/** A photo that was just taken comes without the head of an address. */
function address_of(data: unknown, name: string): string | undefined {
  if (typeof data !== 'string' || !data) return undefined;
  if (data.startsWith('data:')) return data.startsWith('data:image/') ? data : undefined;
  return `data:image/${drawn.exec(name)![1].toLowerCase()};base64,${data}`;
}

/** A small picture of a photo, read when it is first shown; another file keeps its sign. */
export function Thumbnail({
  name,
  source,
  read,
  children,
}: {
  name: string;
  /** Tells one content from another. */
  source: unknown;
  read(): Promise<unknown>;
  children?: ReactNode;
}) {
  const [uri, set_uri] = useState<string>();
  const [tries, set_tries] = useState(0);
  const is_photo = drawn.test(name);
  useReconnect(() => {
    if (is_photo && !uri) set_tries(tries + 1);
  });
  useEffect(() => {
    set_uri(undefined);
    if (!is_photo) return;
    let wanted = true;
    read().then(
      data => wanted && set_uri(address_of(data, name)),
      () => {},
    );
    return () => {
      wanted = false;
    };
  }, [is_photo, source, tries]);
  return uri ? <Image source={{ uri }} style={styles.photo} aria-hidden /> : children;
}

const styles = StyleSheet.create({ photo: { width: 32, height: 32, borderRadius: radii.sm } });
