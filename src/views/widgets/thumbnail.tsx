import { useIsFocused } from '@react-navigation/native';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Image, StyleSheet } from 'react-native';
import type { Missing } from '../../../core/session/connection/recovery';
import { radii } from '../../ui';
import { in_turn } from './photo-turns';

const drawn = /\.(png|jpe?g|gif|webp|bmp)$/i;

/** The data URL of a photo. A photo that was just taken comes as bare base64. */
function address_of(data: unknown, name: string): string | undefined {
  if (typeof data !== 'string' || !data) return undefined;
  if (data.startsWith('data:')) return data.startsWith('data:image/') ? data : undefined;
  return `data:image/${drawn.exec(name)![1].toLowerCase()};base64,${data}`;
}

/** A small picture of a photo, loaded when it is first visible. Other files show `children`. */
export function Thumbnail({
  name,
  source,
  read,
  children,
}: {
  name: string;
  /** Changes when the file's content changes. */
  source: unknown;
  /** Loads the content. If the server can't be reached, `again.read` is called once it can. */
  read(again: Missing): Promise<unknown>;
  children?: ReactNode;
}) {
  const [uri, set_uri] = useState<string>();
  const is_photo = drawn.test(name);
  // A form with unsaved edits stays mounted while the user is on another screen.
  const is_in_sight = useIsFocused();
  const is_loaded = useRef(false);
  useEffect(() => {
    set_uri(undefined);
    is_loaded.current = false;
  }, [is_photo, source]);
  useEffect(() => {
    if (!is_photo || !is_in_sight || is_loaded.current) return;
    let wanted = true;
    const is_wanted = () => wanted;
    const load = async () => {
      const data = await read({ wanted: is_wanted, read: () => in_turn(is_wanted, load) });
      if (!wanted) return;
      is_loaded.current = true;
      set_uri(address_of(data, name));
    };
    in_turn(is_wanted, load).catch(() => {});
    return () => {
      wanted = false;
    };
  }, [is_photo, source, is_in_sight]);
  // Without "resize", Android would keep the whole photo in memory for this small picture.
  return uri ? <Image source={{ uri }} resizeMethod="resize" style={styles.photo} aria-hidden /> : children;
}

const styles = StyleSheet.create({ photo: { width: 32, height: 32, borderRadius: radii.sm } });
