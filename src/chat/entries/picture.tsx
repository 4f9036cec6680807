import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { Image, StyleSheet } from 'react-native';
import { radii, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

type ReadFile = (id: number) => Promise<string | undefined>;

/** Reads a file of the conversation by its id, as a data URL. */
export const FilesContext = createContext<ReadFile | undefined>(undefined);

/** The number of photos that stay in memory: enough to scroll back and forth, but photos are large. */
const most_kept = 12;

/** Caches the latest photos, so that messages don't load them again after scrolling. */
export function keep_files(read: ReadFile): ReadFile {
  const kept = new Map<number, Promise<string | undefined>>();
  return id => {
    const known = kept.get(id);
    if (known) return known;
    const reading = read(id).catch(() => undefined);
    kept.set(id, reading);
    if (kept.size > most_kept) kept.delete(kept.keys().next().value!);
    void reading.then(found => found || kept.delete(id));
    return reading;
  };
}

interface PictureProps {
  id: number;
  name: string;
  onPress: () => void;
  /** Shown until the photo is loaded, and if loading fails. */
  children: ReactNode;
}

/** A photo of the conversation. */
export function Picture({ id, name, onPress, children }: PictureProps) {
  const { colors } = useTokens();
  const read = useContext(FilesContext);
  const [uri, set_uri] = useState<string>();
  useEffect(() => {
    let wanted = true;
    void read?.(id).then(found => wanted && set_uri(found));
    return () => {
      wanted = false;
    };
  }, [read, id]);
  if (!uri) return children;
  return (
    <Pressable role="button" aria-label={name} onPress={onPress}>
      <Image
        source={{ uri }}
        resizeMode="cover"
        resizeMethod="resize"
        onError={() => set_uri(undefined)}
        style={[styles.photo, { borderColor: colors.border.subtle }]}
      />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  photo: { width: 240, height: 180, borderRadius: radii.lg, borderWidth: StyleSheet.hairlineWidth },
});
