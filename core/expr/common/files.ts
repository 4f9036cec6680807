import { environment } from '../environment';
import type { Json } from '../types';

function read_data_url(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error('The file could not be read'));
    reader.readAsDataURL(file);
  });
}

/** A file's content: base64 from the phone's own pickers, else a data URL, or an object URL in a browser. */
export async function readFile(file: Json, mode: 'url' | 'data_url' = 'url'): Promise<string> {
  if (environment() !== 'web') {
    if (file?.readed) return file.data;
    return file?.data?.readed ? file.data.data : read_data_url(file);
  }
  return mode === 'url' ? URL.createObjectURL(file) : read_data_url(file?.data || file);
}

const longest_name = 50;

function shortened(name: string): string {
  if (name.length < longest_name) return name;
  const dot = name.lastIndexOf('.');
  const extension = dot < 0 ? '' : name.slice(dot);
  const kept = longest_name - 1 - extension.length;
  if (dot < 0 || kept < 1) return name.slice(0, longest_name);
  return `${name.slice(0, Math.min(dot, kept))}-${extension}`;
}

/** Saves a URL as a file: through the target's own handler, else as a browser does it. */
export function downloadFile(url: string, name?: string | null | false, target: Json = false): Json {
  const file_name = shortened(name || 'Download');
  if (target?.fileHandler) return target.fileHandler(false, url, file_name);
  if (typeof document === 'undefined' || /^\s*(javascript|vbscript):/i.test(url)) return undefined;
  const link = document.createElement('a');
  link.href = url;
  link.download = file_name;
  document.body.appendChild(link);
  link.click();
  link.remove();
  return undefined;
}
