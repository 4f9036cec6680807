/** A name from outside, safe to write under: its last segment, without steps to other folders. */
export function safe_file_name(name: unknown, fallback = 'Download'): string {
  const last = String(name ?? '')
    .split(/[\\/]/)
    .pop()!
    .replace(/[\u0000-\u001f<>:"|?*]/g, '')
    .replace(/^\.+/, '')
    .trim();
  return last || fallback;
}

/** The base64 part of a data URL; other texts stay as they are. */
export const without_header = (data: string) => data.replace(/^data:[^,]*;base64,/, '');

export const mime_of = (data_url: string) => /^data:([^;,]+)/.exec(data_url)?.[1];
