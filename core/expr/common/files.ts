import type { FileHandler } from '../../screens/types';
import { environment } from '../environment';

/** Content that the phone's file picker has already read, as base64. */
interface ReadContent {
  readed?: boolean;
  data: string;
}
/** A file as a picker or the server gives it: the content itself, or an object that carries it in `data`. */
export type FileContent = Blob | ReadContent | { data: Blob | ReadContent };

/** Milliseconds without progress, after which reading fails. A file in a cloud folder may never arrive. */
const longest_pause = 60_000;

function read_data_url(file: Blob): Promise<string> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const reading = new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    const fail = () => reject(reader.error ?? new Error('The file could not be read'));
    const wait = () => {
      clearTimeout(timer);
      timer = setTimeout(fail, longest_pause);
    };
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = fail;
    reader.onprogress = wait;
    wait();
    reader.readAsDataURL(file);
  });
  return reading.finally(() => clearTimeout(timer));
}

/** Reads a file: base64 if the phone's picker has read it, an object URL in a browser, otherwise a data URL. */
export async function readFile(file: FileContent, mode: 'url' | 'data_url' = 'url'): Promise<string> {
  const content = file instanceof Blob ? file : file.data;
  if (typeof content === 'string') return content;
  if (!(content instanceof Blob)) {
    if (typeof content?.data !== 'string') throw new Error('The file could not be read');
    return content.data;
  }
  return environment() === 'web' && mode === 'url' ? URL.createObjectURL(content) : read_data_url(content);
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

/** Saves a URL as a file, through the target's `fileHandler` if it has one, otherwise through a download link. */
export function downloadFile(
  url: string,
  name?: string | null | false,
  target: { fileHandler?: FileHandler } | false = false,
): unknown {
  const file_name = shortened(name || 'Download');
  if (target && target.fileHandler) return target.fileHandler(false, url, file_name);
  if (typeof document === 'undefined') return undefined;
  const link = document.createElement('a');
  link.href = url;
  // Ask the browser for the scheme, because it ignores tabs and line breaks in "java\tscript:".
  if (/^(javascript|vbscript):$/.test(link.protocol)) return undefined;
  link.download = file_name;
  document.body.appendChild(link);
  link.click();
  link.remove();
  return undefined;
}
