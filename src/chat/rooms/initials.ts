import { avatar_colors } from '../../ui/tokens';

/** Picks a colour by the person's id or name, so that it is the same on every device. */
export function avatar_colour({ id, name }: { id?: number | string | null; name?: string | null }): string {
  const key = String(id || name || '');
  let hash = 0;
  for (let i = 0; i < key.length; i++) hash = (Math.imul(hash, 31) + key.charCodeAt(i)) >>> 0;
  return avatar_colors[hash % avatar_colors.length]!;
}

export function initials(name?: string | null): string {
  const words = (name ?? '').trim().split(/\s+/).filter(Boolean);
  const [first, ...others] = words;
  if (!first) return '?';
  const last = others.at(-1);
  return (last ? first.slice(0, 1) + last.slice(0, 1) : first.slice(0, 2)).toUpperCase();
}
